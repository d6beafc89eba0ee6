import QtQuick

// Its elements side by side, all as wide.
Kind {
    id: kind

    readonly property int shown: element.items.filter(each => !each.p.hidden).length

    isEmpty: shown === 0
    implicitHeight: row.height

    Row {
        id: row

        width: kind.width
        spacing: Theme.step

        Repeater {
            model: kind.element.items
            Element {
                width: Math.floor((kind.width + row.spacing) / Math.max(1, kind.shown) - row.spacing)
                body: kind.body
                place: "row"
            }
        }
    }
}
