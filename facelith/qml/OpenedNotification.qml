import QtQuick

// An opened notification: its head, the extension's page and its actions as one sheet.
Item {
    id: opened

    property real keyboardHeight
    readonly property real topEdge: height > 700 ? Theme.statusHeight : Theme.step

    visible: pieces.count > 0

    Rectangle {
        anchors.fill: parent
        color: "black"
        opacity: Theme.dimming

        ClickArea {
            onTapped: Theme.screen.act((pieces.itemAt(0) as PageBody).page, "tapBeside")
        }
    }

    Rectangle {
        anchors.horizontalCenter: parent.horizontalCenter
        y: opened.topEdge
        width: Theme.cardWidth
        height: view.height + 2 * Theme.step
        radius: Theme.notificationRadius
        color: Theme.card
        border.width: Theme.dark ? 1 : 0
        border.color: Theme.hairline

        Accessible.role: Accessible.Dialog
        Accessible.name: pieces.count > 0 ? (pieces.itemAt(0) as PageBody)?.title ?? "" : ""
        Accessible.ignored: !(pieces.itemAt(0) as PageBody)?.enabled

        MouseArea { anchors.fill: parent }

        Stack {
            id: view

            y: Theme.step // what scrolls stays clear of the round corners
            width: parent.width
            heightMax: opened.height - opened.keyboardHeight - opened.topEdge - 3 * Theme.step

            Repeater {
                id: pieces

                model: Theme.screen.opened

                PageBody {
                    required property int index

                    stack: view
                    width: view.width
                    height: Math.max(implicitHeight, index > 0 && content ? Theme.screen.extensionHeight : 0)
                    padding: 2 * Theme.step
                    topPadding: Theme.step
                    bottomPadding: Theme.step
                }
            }
        }

        ScrollMark {
            view: view
            anchors.rightMargin: 4
        }
    }
}
