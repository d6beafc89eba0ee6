import QtQuick

// An icon and two lines, and perhaps a battery.
Kind {
    id: kind

    readonly property bool isSmall: body.style === "pill"
    readonly property real indent: icon.visible ? icon.height + 12 : 0
    readonly property real outdent: battery.visible ? battery.width + 2 * Theme.step : 0

    implicitWidth: indent + Math.ceil(Math.max(first.implicitWidth, second.implicitWidth)) + outdent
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
        width: kind.width - kind.indent - kind.outdent - (kind.body.hasCross && kind.body.first === kind.element ? Theme.closeSize + Theme.step : 0)
        spacing: kind.isSmall ? 0 : 2

        Words {
            id: first
            objectName: kind.body.isHead ? "" : "words" // that it is cut there is no flaw
            width: parent.width
            visible: text !== ""
            text: Theme.screen.breakable(kind.p.text ?? "", font, width)
            maximumLineCount: kind.body.isHead ? 1 : 100
            elide: Text.ElideRight
            horizontalAlignment: Text.AlignLeft
            color: Theme.color(kind.p.color, Theme.text)
            font.pixelSize: kind.isSmall ? Theme.smallSize : Theme.textSize
            font.weight: Font.DemiBold
        }
        Words {
            id: second
            width: parent.width
            visible: text !== "" && !kind.p["detail.hidden"] && !kind.body.isHead
            text: Theme.screen.breakable(kind.p.detail ?? "", font, width)
            horizontalAlignment: Text.AlignLeft
            color: Theme.color(kind.p["detail.color"], Theme.quiet)
            font.pixelSize: Theme.smallSize
        }
    }

    Item {
        id: battery

        readonly property real level: Math.max(0, Math.min(kind.p.value ?? 0, 1))

        anchors { right: parent.right; verticalCenter: parent.verticalCenter }
        width: 31
        height: 14
        visible: kind.p.value !== undefined

        Rectangle {
            anchors.left: parent.left
            width: 28
            height: parent.height
            radius: 4
            color: "transparent"
            border { width: 1.4; color: Theme.quiet }

            Rectangle {
                anchors { left: parent.left; leftMargin: 3; verticalCenter: parent.verticalCenter }
                width: Math.max(2, 22 * battery.level)
                height: 8
                radius: 2
                color: battery.level < 0.2 ? Theme.red : Theme.green
            }
        }
        Rectangle {
            anchors { right: parent.right; verticalCenter: parent.verticalCenter }
            width: 1.6
            height: 4
            radius: 0.8
            color: Theme.quiet
        }
    }
}
