import QtQuick

Kind {
    id: kind

    implicitHeight: words.height + 2 * Theme.step

    Control {
        anchors.centerIn: parent
        width: Math.min(kind.width, words.contentWidth + 2 * Theme.step)
        height: kind.height
        element: kind.element
        body: kind.body
        name: words.text
        Accessible.role: Accessible.Link

        Ring { around: Theme.step }

        Words {
            id: words
            anchors.centerIn: parent
            width: kind.width - 2 * Theme.step
            text: kind.p.text ?? ""
            color: Theme.accent
            font.pixelSize: Theme.smallSize
            font.weight: Font.Medium
        }
    }
}
