import QtQuick

// Tells that there is more, and where. It lies beside the view.
Rectangle {
    required property Flickable view
    readonly property real track: view.height - 2 * Theme.step

    anchors.right: view.right
    y: view.y + Theme.step + track * view.visibleArea.yPosition
    width: 3
    height: track * view.visibleArea.heightRatio
    radius: width / 2
    visible: view.interactive
    color: Theme.frame
    opacity: 0.6
}
