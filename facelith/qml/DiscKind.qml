import QtQuick

// A choice: a letter in a ring, over its text. It is filled while it is highlighted, and under a finger.
Kind {
    id: kind

    readonly property bool highlighted: !!p.highlighted || control.pressed
    readonly property color ink: highlighted ? Theme.accent : Theme.quiet

    takesTaps: true
    implicitHeight: control.height

    Control {
        id: control

        anchors.horizontalCenter: parent.horizontalCenter
        width: kind.width
        height: words.y + words.height
        opacity: 1
        element: kind.element
        body: kind.body
        name: kind.p.label ?? words.text

        Rectangle {
            id: disc

            anchors.horizontalCenter: parent.horizontalCenter
            width: Theme.signHeight
            height: width
            radius: width / 2
            color: kind.highlighted ? kind.ink : "transparent"
            border.width: 2
            border.color: kind.ink

            Ring { around: disc.radius; focused: control.activeFocus }

            Words {
                anchors.centerIn: parent
                text: kind.p.detail ?? ""
                color: kind.highlighted ? Theme.textOverAccent : kind.ink
                font.pixelSize: Theme.pixels(36)
                font.weight: Font.DemiBold
            }
        }
        Words {
            id: words

            anchors { top: disc.bottom; topMargin: Theme.step }
            width: control.width
            text: kind.p.text ?? ""
            color: kind.ink
            font.weight: Font.DemiBold
        }
    }
}
