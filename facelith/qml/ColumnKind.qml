import QtQuick

// Elements that belong together, closer than those of the page; as a panel, on the fill colour.
Kind {
    id: kind

    readonly property bool isPanel: Theme.hasStyle(p, "panel")

    implicitHeight: column.height

    Rectangle {
        anchors.fill: parent
        visible: kind.isPanel
        radius: Theme.buttonRadius
        color: Theme.fill
    }

    Column {
        id: column

        width: kind.width
        padding: kind.isPanel ? 2 * Theme.step : 0
        spacing: kind.isPanel ? 2 * Theme.step : Theme.step

        Repeater {
            model: kind.element.items
            Element {
                width: column.width - 2 * column.padding
                body: kind.body
                place: kind.place
            }
        }
    }
}
