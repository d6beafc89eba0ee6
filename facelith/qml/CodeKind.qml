import QtQuick

// One box for each character, from left to right in every language.
Entry {
    id: kind

    readonly property int length: Math.max(1, Math.min(12, p.length ?? 4))
    readonly property real boxWidth: Math.min((length > 4 ? 40 : 48) * Theme.titleScale, (width + Theme.step) / length - Theme.step)

    implicitHeight: Math.round(60 * Theme.titleScale)

    Accessible.name: [p.label, `${characters.length} of ${length}`].filter(Boolean).join(", ")

    Row {
        anchors.horizontalCenter: parent.horizontalCenter
        spacing: Theme.step
        LayoutMirroring.enabled: false

        Repeater {
            model: kind.length

            Rectangle {
                id: box

                required property int index
                readonly property bool isNext: kind.focused && index === kind.characters.length

                width: Math.floor(kind.boxWidth)
                height: kind.implicitHeight
                radius: Theme.boxRadius
                color: Theme.fill
                border.width: !isNext ? 1 : kind.activeFocus && Theme.screen.keysPress ? Theme.ringWidth : 2
                border.color: isNext ? Theme.color(kind.p.tint, Theme.accent) : Theme.frame

                Words {
                    anchors.centerIn: parent
                    text: kind.characters[box.index] ?? ""
                    font.pixelSize: Math.max(1, Math.min(Theme.codeSize, 0.85 * box.width))
                    font.weight: Font.Medium
                }
            }
        }
    }
}
