import QtQuick

// An icon and two lines.
Kind {
    id: kind

    readonly property bool isSmall: body.style === "pill"
    readonly property real indent: icon.visible ? icon.height + 12 : 0

    implicitWidth: indent + Math.ceil(Math.max(first.implicitWidth, second.implicitWidth))
    implicitHeight: Math.max(lines.height, icon.visible ? icon.height : 0)

    Accessible.role: Accessible.StaticText
    Accessible.name: [p.text, p.detail].filter(Boolean).join(", ")

    Picture {
        id: icon

        anchors.left: parent.left
        p: kind.p
        prefix: "icon."
        name: kind.p.name ?? ""
        height: kind.isSmall ? 28 : Theme.iconSize
        width: height
        y: kind.isSmall ? (kind.height - height) / 2 : 0
        visible: !isEmpty && !kind.p["icon.hidden"]
    }

    Column {
        id: lines

        anchors { left: parent.left; leftMargin: kind.indent; verticalCenter: parent.verticalCenter }
        width: kind.width - kind.indent - (kind.body.hasCross && kind.body.first === kind.element ? Theme.closeSize + Theme.step : 0)
        spacing: kind.isSmall ? 0 : 2

        Words {
            id: first
            width: parent.width
            visible: text !== ""
            text: kind.p.text ?? ""
            horizontalAlignment: Text.AlignLeft
            color: Theme.color(kind.p.color, Theme.text)
            font.pixelSize: kind.isSmall ? Theme.smallSize : Theme.textSize
            font.weight: Font.DemiBold
        }
        Words {
            id: second
            width: parent.width
            visible: text !== "" && !kind.p["detail.hidden"]
            text: kind.p.detail ?? ""
            horizontalAlignment: Text.AlignLeft
            color: Theme.color(kind.p["detail.color"], Theme.quiet)
            font.pixelSize: Theme.smallSize
        }
    }
}
