import QtQuick
import "Items.js" as Items

// Elements from the top down, which scroll when they must.
Item {
    id: scroller

    required property var body
    property var section
    property real spacing
    property real inset // at the sides
    property real keptClear // at the top, of what is scrolled there
    property real topPadding
    property real bottomPadding
    readonly property real naturalHeight: column.height > 0 ? column.height + topPadding + bottomPadding : 0
    readonly property real naturalWidth: elements.count === 1 ? column.children[0].implicitWidth : 0
    readonly property bool scrolls: naturalHeight > height + 1
    readonly property bool hasMoreBelow: scrolls && !view.atYEnd

    function reveal(item) {
        Items.reveal(view, item, keptClear + Theme.step, Theme.step);
    }

    function scrollBy(pages) {
        view.contentY = Math.max(0, Math.min(view.contentY + pages * height * 0.8, naturalHeight - height));
    }

    onSectionChanged: view.contentY = 0

    Item {
        id: opening

        y: Math.max(0, Math.min(scroller.keptClear, 2 * view.contentY))
        width: scroller.width
        height: scroller.height - y
        clip: scroller.scrolls

        Flickable {
            id: view

            y: -opening.y
            width: scroller.width
            height: scroller.height
            contentHeight: scroller.naturalHeight
            interactive: scroller.scrolls
            boundsBehavior: Flickable.StopAtBounds

            Column {
                id: column

                x: scroller.inset
                y: scroller.topPadding
                width: view.width - 2 * scroller.inset
                spacing: scroller.spacing

                Repeater {
                    id: elements
                    model: scroller.section?.items ?? []
                    Element {
                        width: column.width
                        body: scroller.body
                        place: scroller.section?.kind ?? ""
                    }
                }
            }
        }

        ScrollMark {
            view: view
            anchors.rightMargin: Theme.step
        }
    }
}
