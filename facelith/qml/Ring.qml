import QtQuick

// Shows the focus around its parent, once Tab was pressed.
Rectangle {
    property real around // the parent's radius
    property bool focused: parent.activeFocus

    anchors.fill: parent
    anchors.margins: -Theme.ringWidth - 2
    radius: around + Theme.ringWidth + 2
    visible: focused && Theme.screen.keysPress
    color: "transparent"
    border.width: Theme.ringWidth
    border.color: Theme.accent
}
