import QtQuick
import "Items.js" as Items

// Pages one below the other, which scroll together where the screen is too low for them.
Flickable {
    id: stack

    default property alias pages: column.data
    property alias spacing: column.spacing
    required property real heightMax

    function reveal(item) {
        Items.reveal(stack, item, Theme.step, Theme.step);
    }

    height: Math.min(contentHeight, heightMax)
    contentHeight: column.height
    interactive: contentHeight > height
    clip: interactive
    boundsBehavior: Flickable.StopAtBounds
    flickableData: Column { id: column }
}
