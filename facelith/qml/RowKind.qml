import QtQuick

// Its elements side by side, all as wide; the buttons among them are also as high as the row.
Kind {
    id: kind

    readonly property int shown: element.items.filter(each => !each.p.hidden).length

    isEmpty: shown === 0
    implicitHeight: Math.max(0, ...Array.from(row.children, child => child.visible ? child.implicitHeight : 0))

    Row {
        id: row

        width: kind.width
        spacing: Theme.step
        LayoutMirroring.enabled: Theme.look.rightToLeft && !Theme.hasStyle(kind.p, "unmirrored")

        Repeater {
            model: kind.element.items
            Element {
                width: Math.floor((kind.width + row.spacing) / Math.max(1, kind.shown) - row.spacing)
                height: element.kind === "button" ? kind.implicitHeight : implicitHeight
                body: kind.body
                place: "row"
            }
        }
    }
}
