import QtQuick
import "Flaws.js" as Flaws
import "Items.js" as Items

// The device's screen, as large as its window allows.
Item {
    id: root

    readonly property var screen: Theme.screen
    readonly property var field: screen.focusedField
    property var lastField: null
    property Item lastTop: null

    anchors.fill: parent
    focus: true

    // Lays everything out now, for a picture.
    function settle() {
        for (let pass = 0; pass < 3; ++pass)
            Items.all(root).reverse().forEach(item => item.forceLayout?.());
        Items.all(root).forEach(item => item.settled?.());
    }

    function flaws() {
        return Flaws.find(device, Items.all(device).filter(item => item.objectName === "page" && item.enabled));
    }

    // What takes the keys, in reading order.
    function controls() {
        return Items.all(device).filter(item => item.enabled && item.activeFocusOnTab);
    }

    // The field has the focus, else the first button of the topmost page. It stays where the user has put it.
    function placeFocus() {
        const all = controls();
        const buttons = all.filter(item => item.takesFirstFocus && !item.body.isBanner);
        const topPage = buttons[buttons.length - 1]?.body;
        const first = all.find(item => field && item.element === field)
            ?? buttons.find(item => item.body === topPage && item.preferred)
            ?? buttons.find(item => item.body === topPage) ?? all[0] ?? root;
        if (field !== lastField || first !== lastTop || !all.includes(Window.activeFocusItem)) {
            first.forceActiveFocus();
            screen.keysPress = false;
        }
        lastField = field;
        lastTop = first;
    }

    // The topmost page's way out; the newest banner's only where there is no other.
    function cancel() {
        const ways = controls().filter(item => item.cancels);
        (ways.filter(item => !item.body.isBanner).pop() ?? ways[0])?.press();
    }

    Component.onCompleted: Qt.callLater(placeFocus)

    Connections {
        target: root.screen
        enabled: !root.screen.still
        function onScreenChanged() { Qt.callLater(root.placeFocus); }
    }

    Keys.onPressed: event => {
        event.accepted = true;
        if (!Theme.look.screenOn)
            screen.touch();
        else if (event.key === Qt.Key_F1)
            screen.pressHomeButton();
        else if (event.key === Qt.Key_Escape)
            cancel();
        else if (field && event.key === Qt.Key_Backspace)
            screen.backspace();
        else if (field && event.matches(StandardKey.Paste))
            screen.type(screen.clipboardText().replace(/[\x00-\x1f]/g, ""));
        else if (field && /^[^\x00-\x1f\x7f]+$/.test(event.text))
            screen.type(event.text);
        else
            event.accepted = false;
    }

    Item {
        id: device

        readonly property real pillsBottom: Math.max(0, ...Array.from(children, child => (child as Sheet)?.pillBottom ?? 0))
        readonly property real cardsTop: Math.min(...Array.from(children, child => (child as Sheet)?.cardTop ?? Infinity))

        anchors.centerIn: parent
        width: Theme.look.width
        height: Theme.look.height
        scale: Math.min(root.width / width, root.height / height)
        clip: true
        visible: Theme.look.screenOn
        LayoutMirroring.enabled: Theme.look.rightToLeft
        LayoutMirroring.childrenInherit: true

        Wallpaper {
            anchors.fill: parent
            showsLock: Theme.look.locked && !pad.visible
            time: status.time
            bannersBottom: banners.y + banners.height
        }

        StatusLine { id: status }

        Repeater {
            model: root.screen.below
            Sheet {
                keyboardHeight: page.reachable ? pad.covered : 0
                bannerBottom: bannerList.count > 0 ? banners.y + Theme.bannerHeadHeight : 0
            }
        }

        // Banners never leave by themselves, so they and the cards keep clear of each other. The newest are whole, as far as
        // that leaves room for the heads of the others; where the heads have none either, the oldest wait out of sight.
        Column {
            id: banners

            readonly property real room: Math.min(device.cardsTop, pad.y) - Theme.step - y
            readonly property int shownCount: Math.min(bannerList.count, Math.floor((room + spacing) / (Theme.bannerHeadHeight + spacing)))
            readonly property int wholeCount: {
                let rest = room + spacing - shownCount * (Theme.bannerHeadHeight + spacing), count = 0;
                while (count < shownCount && (rest -= (bannerList.itemAt(count) as Banner).wholeHeight - Theme.bannerHeadHeight) >= 0)
                    ++count;
                return count;
            }

            anchors.horizontalCenter: parent.horizontalCenter
            y: Math.max(status.visible ? status.height : 0, device.pillsBottom + Theme.step)
            spacing: Theme.step

            Repeater {
                id: bannerList

                model: root.screen.banners
                Banner {
                    visible: index < banners.shownCount
                    isHead: index >= banners.wholeCount
                }
            }
        }

        OpenedNotification {
            anchors.fill: parent
            keyboardHeight: pad.covered
        }

        Repeater {
            model: root.screen.above
            Sheet { keyboardHeight: page.reachable ? pad.covered : 0 }
        }

        DigitPad {
            id: pad
            field: root.field
        }
    }

    MouseArea {
        anchors.fill: parent
        visible: !Theme.look.screenOn
        onClicked: root.screen.touch()
    }
}
