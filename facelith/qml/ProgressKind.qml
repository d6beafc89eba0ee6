import QtQuick

// Among the buttons it is as high as one, so that the card keeps its height when it takes a button's place.
Kind {
    id: kind

    readonly property real spinnerRoom: spinner.visible ? spinner.width + row.spacing : 0

    implicitHeight: Math.max(row.height, place === "buttons" ? Theme.buttonHeight : 0)

    Accessible.role: Accessible.AlertMessage
    Accessible.name: words.text || "Working"

    Row {
        id: row

        anchors.centerIn: parent
        spacing: 10

        Drawing {
            id: spinner

            anchors.verticalCenter: parent.verticalCenter
            height: Math.round(22 * Theme.titleScale)
            visible: !kind.p["spinner.hidden"]
            name: "Spinner"
            tint: Theme.accent

            NumberAnimation on rotation {
                running: Theme.slides && spinner.visible
                from: 0
                to: 360
                duration: 1000
                loops: Animation.Infinite
            }
        }
        Words {
            id: words

            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(implicitWidth, kind.width - kind.spinnerRoom)
            visible: text !== ""
            text: kind.p.text ?? ""
            color: Theme.color(kind.p.color, Theme.quiet)
            horizontalAlignment: Text.AlignLeft
            font.pixelSize: kind.body.typeSize(Theme.textSize)
        }
    }
}
