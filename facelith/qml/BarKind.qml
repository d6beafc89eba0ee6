import QtQuick

Kind {
    id: kind

    readonly property real value: Math.max(0, Math.min(1, p.value ?? 0))

    implicitHeight: Theme.step

    Accessible.role: Accessible.ProgressBar
    Accessible.name: [p.label, `${Math.round(100 * value)} percent`].filter(Boolean).join(", ")

    Rectangle {
        anchors.fill: parent
        radius: height / 2
        color: Theme.fill

        Rectangle {
            anchors.left: parent.left
            width: kind.value > 0 ? Math.max(height, parent.width * kind.value) : 0
            height: parent.height
            radius: parent.radius
            color: Theme.color(kind.p.tint, Theme.accent)
        }
    }
}
