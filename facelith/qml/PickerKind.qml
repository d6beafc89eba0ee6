import QtQuick

// A row grows where its text needs it, in every language.
Kind {
    id: kind

    readonly property string allRows: JSON.stringify(p.rows ?? []) // changes only when the rows do
    readonly property var rows: JSON.parse(allRows)
    readonly property int selected: p.selected ?? -1
    readonly property real rowHeight: Math.max(Theme.rowHeight, Math.round(1.2 * Theme.textSize) + 2 * Theme.step)

    function choose(row) {
        if (row >= 0 && row < rows.length)
            Theme.screen.act(element, "choose", row);
    }

    function settled() {
        list.positionViewAtIndex(selected, ListView.Center);
    }

    implicitHeight: Math.min(list.contentHeight, Theme.rowsInSight * rowHeight)
    activeFocusOnTab: true
    onSelectedChanged: Qt.callLater(settled)
    onHeightChanged: Qt.callLater(settled)
    onActiveFocusChanged: if (activeFocus) body.reveal(kind)

    Keys.onUpPressed: choose(selected - 1)
    Keys.onDownPressed: choose(selected + 1)
    Accessible.role: Accessible.List
    Accessible.name: p.label ?? body.title

    Ring { around: Theme.boxRadius }

    ListView {
        id: list

        anchors.fill: parent
        model: kind.rows
        clip: true
        cacheBuffer: 1000
        interactive: contentHeight > height + 1
        boundsBehavior: Flickable.StopAtBounds

        delegate: Rectangle {
            id: row

            required property int index
            required property var modelData
            readonly property bool chosen: index === kind.selected

            width: list.width
            height: Math.max(kind.rowHeight, words.height + 2 * Theme.step)
            radius: Theme.boxRadius
            color: chosen ? Theme.fill : "transparent"

            Accessible.role: Accessible.ListItem
            Accessible.name: String(row.modelData)
            Accessible.ignored: !kind.body.enabled
            Accessible.selectable: true
            Accessible.selected: chosen
            Accessible.onPressAction: kind.choose(index)

            Words {
                id: words
                anchors { left: parent.left; leftMargin: 2 * Theme.step; verticalCenter: parent.verticalCenter }
                width: row.width - 8 * Theme.step
                text: Theme.screen.breakable(String(row.modelData), font, width)
                horizontalAlignment: Text.AlignLeft
                font.weight: row.chosen ? Font.DemiBold : Font.Normal
                font.italic: row.index >= (kind.p.slantedFrom ?? Infinity)
            }
            Drawing {
                anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
                height: Math.round(22 * Theme.titleScale)
                name: row.chosen ? "Tick" : ""
                tint: Theme.accent
            }
            ClickArea {
                onTapped: kind.choose(row.index)
            }
        }
    }

    ScrollMark {
        view: list
        anchors.rightMargin: -10
    }
}
