import QtQuick

// A viewfinder. There is no camera, so it shows only the frame in which a code is to lie.
Kind {
    id: kind

    implicitHeight: Math.min(width, (Theme.turned && Theme.compact ? 1 : 1.75) * Theme.pictureHeight)
    Accessible.role: Accessible.Graphic
    Accessible.name: p.label ?? ""

    Rectangle {
        anchors.centerIn: parent
        width: kind.height
        height: width
        radius: 0.14 * width
        color: Theme.fill

        Drawing {
            anchors.centerIn: parent
            height: Math.round(0.76 * parent.height)
            name: "Viewfinder"
            tint: Theme.accent
        }
    }
}
