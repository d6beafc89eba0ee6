import QtQuick

// What lies behind everything; on a locked device with the time.
Rectangle {
    id: wallpaper

    property bool showsLock
    property string time

    gradient: Gradient {
        GradientStop { position: 0; color: Theme.wallpaperTop }
        GradientStop { position: 1; color: Theme.wallpaperBottom }
    }

    MouseArea {
        anchors.fill: parent
        onClicked: Theme.screen.touch()
    }

    Column {
        y: parent.height / 5
        width: parent.width
        spacing: Theme.step
        visible: wallpaper.showsLock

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
