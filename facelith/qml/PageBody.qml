import QtQuick
import "Items.js" as Items

// What stands on one page: its content, which scrolls when it must, its buttons, which stay, and the close cross.
Item {
    id: body

    required property var page
    property Stack stack // if it scrolls together with other pages
    property real heightMax: Infinity
    property real padding: 3 * Theme.step
    property real topPadding: padding
    property real bottomPadding: padding
    property bool takesFocus: true
    property bool isBanner: false // it takes the focus away from nothing
    property bool isNew: true // it has just appeared, and may still be getting its texts
    property bool isHead: false // of a banner: only its icon, one line and its cross

    readonly property string style: page.p.style ?? "card"
    readonly property var content: section("content")
    readonly property var buttons: isHead ? null : section("buttons")
    readonly property var close: section("close")
    readonly property var first: content?.items.find(element => !element.p.hidden) ?? null
    readonly property string title: content?.items.find(element => element.kind === "title")?.p.text ?? first?.p.text ?? ""
    readonly property bool hasCross: !!close && !close.p.hidden
    readonly property real naturalWidth: upper.naturalWidth // 0: it takes what it gets
    readonly property real endPadding: upper.naturalHeight > 0 ? Math.max(0, bottomPadding - upper.bottomPadding) : 0
    // A title or an item stands beside the cross; all else begins below it.
    readonly property bool startsBesideCross: first?.kind === "title" || first?.kind === "item"

    function section(kind) {
        return page.items.find(element => element.kind === kind) ?? null;
    }

    // One of the theme's sizes of type, unless the page keeps its texts from growing.
    function typeSize(size, scale = Theme.textScale) {
        return page.p["fixedTextSize.active"] ? Math.round(size / scale) : size;
    }

    function reveal(item) {
        Items.around(item, outer => outer === upper || outer === lower)?.reveal(item);
        stack?.reveal(item);
    }

    objectName: "page"
    implicitHeight: upper.y + upper.height + lower.height + (lower.naturalHeight > 0 ? 0 : endPadding)
    enabled: page.reachable

    Keys.onPressed: event => {
        event.accepted = event.key === Qt.Key_PageDown || event.key === Qt.Key_PageUp;
        if (event.accepted)
            upper.scrollBy(event.key === Qt.Key_PageDown ? 1 : -1);
    }

    Timer {
        interval: 1000
        running: body.enabled && !Theme.screen.still
        onTriggered: body.isNew = false
    }

    Connections {
        target: body.page
        function onFadeIn(seconds) {
            fade.duration = 1000 * seconds;
            fade.restart();
        }
    }
    NumberAnimation {
        id: fade
        targets: [upper, lower]
        property: "opacity"
        from: 0
        to: 1
        easing.type: Easing.InOutQuad
    }

    Scroller {
        id: upper

        // It ends short of the card's round corners.
        y: naturalHeight === 0 ? 0 : body.hasCross && !body.startsBesideCross ? Theme.hitSize : body.topPadding - topPadding
        width: body.width
        height: Math.max(0, Math.min(naturalHeight, body.heightMax - y - (lower.height || body.endPadding)))
        body: body
        section: body.content
        spacing: body.style === "alert" ? Theme.step : 2 * Theme.step
        inset: body.padding
        keptClear: body.hasCross ? Math.max(0, Theme.hitSize + 4 - y) : 0
        topPadding: Theme.step
        bottomPadding: Theme.step
    }

    Rectangle {
        anchors { top: upper.bottom; left: parent.left; right: parent.right }
        height: 1
        visible: upper.hasMoreBelow && lower.height > 0
        color: Theme.hairline
    }

    Scroller {
        id: lower

        anchors.top: upper.bottom
        width: body.width
        height: Math.min(naturalHeight, body.heightMax - Math.min(upper.y + upper.naturalHeight, 2 * Theme.hitSize))
        body: body
        section: body.buttons
        spacing: Theme.step
        inset: body.padding
        topPadding: upper.naturalHeight === 0 ? body.topPadding : body.padding - Theme.step
        bottomPadding: body.bottomPadding
    }

    Repeater {
        model: body.close ? [body.close] : []
        Element {
            anchors { right: parent.right; rightMargin: upper.body.style === "notification" ? 7 : 10 }
            y: upper.body.style === "notification" ? upper.body.topPadding + (Theme.iconSize - Theme.hitSize) / 2 : 10
            width: Theme.hitSize
            body: upper.body
        }
    }
}
