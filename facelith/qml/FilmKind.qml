import QtQuick
import Facelith

// As high as a picture. In a picture of the screen, and with less motion, it rests on its last frame.
Kind {
    id: kind

    implicitHeight: p.frame?.height ?? Theme.pictureHeight

    Film {
        readonly property bool missing: missingName !== ""
        readonly property string name: missingName

        objectName: "drawing"
        anchors.fill: parent
        p: kind.p
        screen: Theme.screen
        moves: Theme.slides
        family: Theme.family
        Accessible.ignored: true
    }
}
