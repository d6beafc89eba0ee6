import QtQuick

Entry {
    id: kind

    readonly property string text: p.text ?? ""
    // Typed in a script that runs the other way, it grows at the edge where it stands.
    readonly property bool growsAtEdge: !text || (!p.secure && Theme.screen.isRightToLeft(text) !== Theme.look.rightToLeft)

    implicitHeight: Math.max(Theme.buttonHeight, words.height + 2 * Theme.step)

    Accessible.name: p.label ?? p.placeholder ?? body.title

    Rectangle {
        anchors.fill: parent
        radius: Theme.buttonRadius
        color: Theme.fill
        border.width: kind.focused ? 2 : 1
        border.color: kind.focused ? Theme.accent : Theme.frame
    }
    Ring { around: Theme.buttonRadius }

    Words {
        id: words

        objectName: "" // a long text shows its end, and that is no flaw
        anchors { left: parent.left; leftMargin: 2 * Theme.step; verticalCenter: parent.verticalCenter }
        width: kind.width - 4 * Theme.step
        text: kind.text || (kind.p.placeholder ?? "")
        color: kind.text ? Theme.text : Theme.quiet
        horizontalAlignment: Text.AlignLeft
        wrapMode: Text.NoWrap
        elide: kind.text ? Text.ElideLeft : Text.ElideRight
    }

    Rectangle {
        anchors { left: words.left; leftMargin: kind.growsAtEdge ? -3 : words.contentWidth + 1; verticalCenter: parent.verticalCenter }
        width: 2
        height: Math.round(1.25 * Theme.textSize)
        visible: kind.focused
        color: Theme.accent
    }
}
