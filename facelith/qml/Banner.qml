import QtQuick

// A notification that has not been opened.
Rectangle {
    id: banner

    required property var page
    property alias stack: body.stack

    width: Theme.cardWidth
    height: body.height
    radius: Theme.notificationRadius
    color: Theme.card
    border.width: 1
    border.color: Theme.hairline

    Accessible.role: Accessible.Notification
    Accessible.name: body.title

    NumberAnimation on opacity {
        running: !Theme.screen.still
        from: 0
        to: 1
        duration: Theme.quickMilliseconds
    }

    Control {
        anchors.fill: parent
        element: banner.page
        body: body
        name: body.title
        enabled: banner.page.reachable
        Ring { around: banner.radius }
    }

    PageBody {
        id: body
        page: banner.page
        width: parent.width
        heightMax: Math.max(Theme.look.height, Theme.look.width) / 2
        padding: 2 * Theme.step
        isBanner: true
    }
}
