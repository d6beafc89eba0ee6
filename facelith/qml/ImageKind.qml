import QtQuick

// Among the buttons it is as high as one, so that it can take a button's place.
Kind {
    id: kind

    isEmpty: picture.isEmpty
    implicitHeight: Math.max(picture.height, place === "buttons" ? Theme.buttonHeight : 0)

    Picture {
        id: picture

        anchors.centerIn: parent
        p: kind.p
        widthMax: kind.width
        height: {
            if (kind.p.frame)
                return kind.p.frame.height;
            if (Theme.hasStyle(kind.p, "small"))
                return Theme.iconSize;
            const isOneOfSeveral = kind.place === "row" && !Theme.hasStyle(kind.p, "large");
            return isSign || isTile || isOneOfSeveral ? Theme.signHeight : Theme.pictureHeight;
        }
    }
}
