import QtQuick

// What a field and a code have in common. The keys go to the one that its owner has given the focus.
Kind {
    id: entry

    readonly property var characters: Array.from(p.text ?? "")
    readonly property bool focused: !!p.focused && body.enabled

    function settled() {
        if (focused)
            body.reveal(entry);
    }

    activeFocusOnTab: true
    onActiveFocusChanged: {
        if (activeFocus && !p.focused && Theme.screen.keysPress)
            Theme.screen.act(element, "focus");
        if (activeFocus)
            body.reveal(entry);
    }

    Connections {
        target: entry.body
        function onHeightChanged() { Qt.callLater(entry.settled); }
    }

    Keys.onReturnPressed: Theme.screen.submit(element)
    Keys.onEnterPressed: Theme.screen.submit(element)
    Accessible.role: Accessible.EditableText
    Accessible.editable: true
    Accessible.focusable: true
    Accessible.passwordEdit: !!p.secure
    Accessible.onPressAction: Theme.screen.act(element, "focus")

    MouseArea {
        anchors.fill: parent
        onClicked: Theme.screen.act(entry.element, "focus")
    }
}
