import QtQuick

// The image of an element: a drawing, a sign in a role's colour, or an app's icon.
Item {
    id: picture

    required property var p
    property string prefix // of a part's properties
    property string name: p[prefix + "name"] ?? ""
    property color signColor: Theme.color(p[prefix + "tint"], Theme.accent)
    property real widthMax: Infinity
    readonly property string bytes: p[prefix + "data"] ?? ""
    readonly property bool isEmpty: !name && !bytes
    readonly property bool isTile: name.startsWith("app:") || !!p[prefix + "tile"]
    readonly property bool isSign: !!name && Theme.screen.isSign(name)

    width: isTile ? height : Math.min(drawing.width, widthMax)
    opacity: prefix ? p[prefix + "alpha"] ?? 1 : 1

    Rectangle {
        anchors.fill: parent
        visible: picture.isTile
        radius: height * 0.28
        color: picture.isSign ? Theme.tileColor(picture.name) : Theme.fill
    }

    Drawing {
        id: drawing

        anchors.centerIn: parent
        height: picture.isTile ? Math.round(picture.height * 0.66) : picture.height
        scale: width > picture.width ? picture.width / width : 1
        name: picture.name
        bytes: picture.bytes
        tint: Theme.color(picture.p[picture.prefix + "flat"],
                          !picture.isSign ? undefined : picture.isTile ? "#ffffff" : picture.signColor)
        mirror: !!picture.p[picture.prefix + "flips"] && Theme.look.rightToLeft
    }
}
