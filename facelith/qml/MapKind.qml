import QtQuick
// Stands for the map of a place: some streets, a pin and the place's name.
Kind {
    id: kind
    implicitHeight: p.frame?.height ?? 120
    Accessible.role: Accessible.StaticText
    Accessible.name: p.text ?? ""
    Rectangle {
        anchors.fill: parent
        color: Theme.fill
        clip: true
        Repeater {
            model: [[0.14, 0.5, 72], [0.36, 0.5, 72], [0.68, 0.5, 72], [0.9, 0.5, 72], [0.5, 0.3, -12], [0.5, 0.95, -12]]
            Rectangle {
                required property var modelData
                x: modelData[0] * kind.width - width / 2
                y: modelData[1] * kind.height - height / 2
                width: 2 * kind.width
                height: Theme.step
                rotation: modelData[2]
                antialiasing: true
                color: Theme.card
            }
        }
    }
    Rectangle {
        id: pin
        anchors.horizontalCenter: parent.horizontalCenter
        y: 3 * Theme.step
        width: 3 * Theme.step
        height: width
        radius: width / 2
        color: Theme.accent
        border.width: 4
        border.color: Theme.card
    }
    Rectangle {
        anchors { horizontalCenter: parent.horizontalCenter; top: pin.bottom; topMargin: Theme.step }
        visible: name.text !== ""
        width: name.width + 2 * Theme.step
        height: name.height + Theme.step
        radius: Theme.boxRadius
        color: Theme.card
        Words {
            id: name
            anchors.centerIn: parent
            width: Math.min(implicitWidth, kind.width - 4 * Theme.step)
            text: kind.p.text ?? ""
            wrapMode: Text.NoWrap
            elide: Text.ElideRight
            font.pixelSize: Theme.smallSize
            font.weight: Font.DemiBold
        }
    }
}
