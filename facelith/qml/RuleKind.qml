import QtQuick
// A thin line across.
Kind {
    implicitHeight: p.frame?.height ?? 1
    Rectangle {
        anchors.fill: parent
        color: Theme.hairline
    }
}
