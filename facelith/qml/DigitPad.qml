import QtQuick

// Rises for a field that wants digits or has an accessory button, which lies over them.
Rectangle {
    id: pad

    property var field
    readonly property bool wanted: !!field?.p.digits
    readonly property string accessory: field?.p.accessory ?? ""
    readonly property bool isBar: !wanted && !!accessory
    readonly property bool isOneRow: Theme.padHeight < Theme.fullPadHeight
    property real covered: wanted || isBar ? height : 0

    y: parent.height - covered
    width: parent.width
    height: (isBar ? 0 : Theme.padHeight) + (accessory ? Theme.rowHeight : 0)
    visible: covered > 0
    color: Theme.pad

    Behavior on covered {
        enabled: Theme.slides
        NumberAnimation { duration: 350; easing.type: Easing.OutCubic }
    }

    MouseArea { anchors.fill: parent }

    Words {
        anchors.right: parent.right
        height: Theme.rowHeight + (pad.isBar ? 0 : Theme.step)
        leftPadding: 2 * Theme.step
        rightPadding: 2 * Theme.step
        verticalAlignment: Text.AlignVCenter
        visible: !!pad.accessory
        text: pad.accessory
        color: Theme.accent
        font.pixelSize: 17
        font.weight: Font.DemiBold

        Accessible.ignored: false
        Accessible.role: Accessible.Button
        Accessible.name: text
        Accessible.onPressAction: Theme.screen.act(pad.field, "submit")

        ClickArea {
            onTapped: Theme.screen.act(pad.field, "submit")
        }
    }

    Grid {
        id: keys

        anchors { bottom: parent.bottom; bottomMargin: Theme.step; horizontalCenter: parent.horizontalCenter }
        width: Math.min(pad.width - 2 * Theme.step, pad.isOneRow ? 800 : Theme.cardWidth)
        columns: pad.isOneRow ? 11 : 3
        spacing: Theme.step
        LayoutMirroring.enabled: false

        Repeater {
            model: !pad.visible || pad.isBar ? [] : (pad.isOneRow ? "1234567890<" : "123456789 0<").split("")

            Rectangle {
                id: key

                required property string modelData
                readonly property bool deletes: modelData === "<"
                readonly property bool isDigit: /\d/.test(modelData)

                function press() {
                    if (modelData !== " ")
                        Theme.screen.act(pad.field, deletes ? "backspace" : "type", 0, deletes ? "" : modelData);
                }

                width: (keys.width + Theme.step) / keys.columns - Theme.step
                height: (Theme.padHeight - Theme.step) / (pad.isOneRow ? 1 : 4) - Theme.step
                radius: Theme.boxRadius
                color: isDigit ? Theme.key : "transparent"
                opacity: area.pressed ? Theme.pressedOpacity : 1

                Accessible.ignored: modelData === " " || !pad.field // it may still be sinking
                Accessible.role: Accessible.Button
                Accessible.name: deletes ? "Delete" : modelData
                Accessible.onPressAction: press()

                Words {
                    anchors.centerIn: parent
                    text: key.isDigit ? key.modelData : ""
                    font.pixelSize: Theme.keySize
                }
                Drawing {
                    anchors.centerIn: parent
                    height: 28
                    name: key.deletes ? "Backspace" : ""
                    tint: Theme.text
                }
                ClickArea {
                    id: area
                    onTapped: key.press()
                }
            }
        }
    }
}
