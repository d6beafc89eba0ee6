import QtQuick

// The time and the device's name.
Item {
    id: line

    property date now: new Date()
    readonly property string time: Theme.look.time || Qt.formatTime(now, "h:mm")

    width: parent.width
    height: Theme.statusHeight
    visible: !Theme.screen.statusBarHidden

    Timer {
        interval: 60050 - line.now.getSeconds() * 1000 - line.now.getMilliseconds()
        repeat: true
        running: !Theme.screen.still
        onTriggered: line.now = new Date()
    }

    Words {
        id: clock
        anchors { left: parent.left; leftMargin: 3 * Theme.step; verticalCenter: parent.verticalCenter }
        text: line.time
        font.pixelSize: 14
        font.weight: Font.DemiBold
    }
    Words {
        anchors { left: clock.right; right: parent.right; margins: 3 * Theme.step; verticalCenter: parent.verticalCenter }
        text: Theme.look.deviceName
        horizontalAlignment: Text.AlignRight
        wrapMode: Text.NoWrap
        elide: Text.ElideRight
        font.pixelSize: 14
        font.weight: Font.Medium
    }
}
