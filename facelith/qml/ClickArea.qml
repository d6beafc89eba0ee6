import QtQuick

// Who double-clicks everything does not mean what has come up under the mouse meanwhile: the second click counts only where
// the first one was.
MouseArea {
    id: area

    signal tapped

    anchors.fill: parent
    onClicked: {
        Theme.clicked = area;
        tapped();
    }
    onDoubleClicked: if (Theme.clicked === area) tapped()
}
