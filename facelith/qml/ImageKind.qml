import QtQuick

Kind {
    id: kind

    isEmpty: picture.isEmpty
    implicitHeight: picture.height

    Picture {
        id: picture

        anchors.horizontalCenter: parent.horizontalCenter
        p: kind.p
        widthMax: kind.width
        height: {
            if (kind.p.frame)
                return kind.p.frame.height;
            if (Theme.hasStyle(kind.p, "small"))
                return Theme.iconSize;
            return isSign || isTile || kind.place === "row" ? Theme.signHeight : Theme.pictureHeight;
        }
    }
}
