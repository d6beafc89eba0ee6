import QtQuick

// A battery with its percentage, under a name and perhaps a picture.
Kind {
    id: kind

    implicitHeight: column.height

    Accessible.role: Accessible.StaticText
    Accessible.name: [p.label, p.value === undefined ? "no reading" : `${Math.round(100 * p.value)} percent`,
                      p.charging ? "charging" : ""].filter(Boolean).join(", ")

    component Part: Picture {
        height: Math.round(16 * Theme.titleScale)
        visible: !isEmpty && !p[prefix + "hidden"]
    }

    Column {
        id: column

        width: kind.width
        spacing: 6

        Picture {
            anchors.horizontalCenter: parent.horizontalCenter
            p: kind.p
            height: Theme.signHeight
            widthMax: kind.width
            visible: !isEmpty
        }
        Words {
            width: parent.width
            visible: text !== ""
            text: kind.p.label ?? ""
            color: Theme.quiet
            font.pixelSize: Theme.smallSize
        }
        Item {
            anchors.horizontalCenter: parent.horizontalCenter
            width: shell.width
            height: shell.height

            Part { id: shell; p: kind.p; prefix: "shell." }
            Part { p: kind.p; prefix: "level." }
            Part {
                anchors { left: parent.right; leftMargin: 3 }
                p: kind.p
                prefix: "charge."
                signColor: Theme.green
            }
        }
        Words {
            width: parent.width
            text: kind.p["percent.hidden"] || !kind.p.text ? "–" : kind.p.text
            font.weight: Font.DemiBold
        }
    }
}
