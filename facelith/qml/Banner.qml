import QtQuick

// A notification that has not been opened.
Rectangle {
    id: banner

    required property var page
    required property int index
    property bool isHead
    readonly property real wholeHeight: whole.implicitHeight

    width: Theme.cardWidth
    height: isHead ? head.height : wholeHeight
    radius: Theme.notificationRadius
    color: Theme.card
    border.width: 1
    border.color: Theme.hairline

    Accessible.role: Accessible.Notification
    Accessible.name: whole.title
    Accessible.ignored: !page.reachable

    NumberAnimation on opacity {
        running: !Theme.screen.still
        from: 0
        to: 1
        duration: Theme.quickMilliseconds
    }

    Control {
        anchors.fill: parent
        element: banner.page
        body: whole
        name: whole.title
        enabled: banner.page.reachable
        Ring { around: banner.radius }
    }

    PageBody {
        id: whole
        page: banner.page
        width: parent.width
        heightMax: Math.max(Theme.look.height, Theme.look.width) / 2
        padding: 2 * Theme.step
        isBanner: true
        enabled: page.reachable && !banner.isHead
        opacity: banner.isHead ? 0 : 1
    }

    Loader {
        id: head
        width: parent.width
        active: banner.isHead
        sourceComponent: PageBody {
            page: banner.page
            padding: 2 * Theme.step
            topPadding: Theme.step
            bottomPadding: Theme.step
            isBanner: true
            isHead: true
        }
    }
}
