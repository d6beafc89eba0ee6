import QtQuick

Kind {
    id: kind

    implicitHeight: Theme.hitSize

    Control {
        anchors.fill: parent
        element: kind.element
        body: kind.body
        name: kind.p.label ?? "Close"
        cancels: true
        mayScroll: !!kind.body.stack

        Rectangle {
            objectName: "cross"
            anchors.centerIn: parent
            width: Theme.closeSize
            height: width
            radius: width / 2
            color: Theme.fill

            Drawing {
                anchors.centerIn: parent
                height: 24
                name: "Close"
                tint: Theme.quiet
            }
            Ring {
                around: Theme.closeSize / 2
                focused: parent.parent.activeFocus
            }
        }
    }
}
