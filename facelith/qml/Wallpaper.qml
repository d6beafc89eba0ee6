import QtQuick

// What lies behind everything; on a locked device with the time.
Rectangle {
    id: wallpaper

    property bool showsLock
    property string time
    property real bannersBottom

    gradient: Gradient {
        GradientStop { position: 0; color: Theme.wallpaperTop }
        GradientStop { position: 1; color: Theme.wallpaperBottom }
    }

    MouseArea {
        anchors.fill: parent
        onClicked: Theme.screen.touch()
    }

    Column {
        y: Math.max(parent.height / 5, wallpaper.bannersBottom + 2 * Theme.step)
        width: parent.width
        spacing: Theme.step
        visible: wallpaper.showsLock
        opacity: y + height > parent.height ? 0 : 1

        Drawing {
            anchors.horizontalCenter: parent.horizontalCenter
            height: 32
            name: parent.visible ? "Lock" : ""
            tint: Theme.text
        }
        Words {
            width: parent.width
            text: wallpaper.time
            font.pixelSize: 56
            font.weight: Font.Medium
        }
    }
}
