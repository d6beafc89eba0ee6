import QtQuick

Kind {
    id: kind

    property int size: Theme.hasStyle(p, "small") ? Theme.smallSize : body.style === "alert" ? Theme.alertTextSize : Theme.textSize
    property int weight: Theme.hasStyle(p, "strong") ? Font.DemiBold : Font.Normal
    property real inset: 0
    property bool hasChanged: false
    readonly property string text: p.text ?? ""

    isEmpty: text === ""
    implicitHeight: p.ranges ? ranged.height : words.height
    onTextChanged: if (visible && words.text !== "" && width > 0) hasChanged = true

    Accessible.role: hasChanged ? Accessible.AlertMessage : Accessible.StaticText
    Accessible.name: text
    Accessible.ignored: p.alpha === 0

    Words {
        id: words

        x: kind.inset
        width: kind.width - 2 * kind.inset
        visible: !kind.p.ranges
        text: kind.text
        color: Theme.color(kind.p.color, Theme.hasStyle(kind.p, "quiet") ? Theme.quiet : Theme.text)
        horizontalAlignment: Theme.hasStyle(kind.p, "leading") ? Text.AlignLeft : Text.AlignHCenter
        lineHeight: kind.element.kind === "title" ? 1 : 1.1
        font.pixelSize: kind.p.font ? kind.p.font.points * Theme.textScale : kind.size
        font.weight: kind.p.font?.bold ? Font.DemiBold : kind.weight
        font.italic: !!kind.p.font?.italic
    }

    Loader {
        id: ranged

        x: words.x
        width: words.width
        active: !!kind.p.ranges
        sourceComponent: RangedWords {
            plain: kind.text
            ranges: kind.p.ranges ?? []
            color: words.color
            font: words.font
            horizontalAlignment: words.horizontalAlignment
        }
    }
}
