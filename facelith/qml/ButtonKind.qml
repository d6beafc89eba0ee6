import QtQuick

// The first of a page's buttons is filled, unless its style says otherwise. Those that are equals lie on the fill colour.
Kind {
    id: kind

    readonly property bool filled: Theme.hasStyle(p, "strong")
        || (!Theme.hasStyle(p, "plain") && body.style !== "notification" && body.buttons?.items.find(each => each.kind === "button") === element)
    readonly property bool isSoft: place === "row" || body.style === "notification"
    readonly property color tint: Theme.color(p.tint, Theme.accent)
    readonly property color ink: filled && !p.background ? Theme.textOverAccent : tint

    implicitHeight: Math.max(Theme.buttonHeight, label.height + 3 * Theme.step)

    Control {
        anchors.fill: parent
        element: kind.element
        body: kind.body
        name: kind.p.label ?? kind.p.text ?? ""
        takesFirstFocus: true
        preferred: kind.filled
        cancels: !!kind.p.cancels
        mayScroll: kind.place !== "buttons" || kind.body.style === "alert" || !!kind.body.stack

        Rectangle {
            anchors.fill: parent
            radius: Theme.buttonRadius
            color: Theme.color(kind.p.background, kind.filled ? kind.tint : kind.isSoft ? Theme.fill : "transparent")
        }
        Ring { around: Theme.buttonRadius }

        Column {
            id: label

            anchors.horizontalCenter: parent.horizontalCenter
            y: Math.round(((picture.isEmpty ? kind.height : kind.implicitHeight) - height) / 2)
            width: parent.width - 3 * Theme.step
            spacing: Theme.step

            Picture {
                id: picture

                anchors.horizontalCenter: parent.horizontalCenter
                p: kind.p
                visible: !isEmpty
                height: isSign ? 28 : Theme.signHeight
                widthMax: label.width
                signColor: kind.ink
            }
            Words {
                width: parent.width
                visible: text !== ""
                text: kind.p.text ?? ""
                color: kind.ink
                font.pixelSize: kind.body.typeSize(Theme.textSize)
                font.weight: Font.DemiBold
            }
        }
    }
}
