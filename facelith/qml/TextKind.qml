import QtQuick

Kind {
    id: kind

    property int size: body.typeSize(Theme.hasStyle(p, "small") ? Theme.smallSize
                                     : body.style === "alert" ? Theme.alertTextSize : Theme.textSize)
    property int weight: Theme.hasStyle(p, "strong") ? Font.DemiBold : Font.Normal
    property real inset: 0
    property bool hasChanged: false
    readonly property string text: p.text ?? ""
    readonly property string sentence: Theme.screen.asSentence(text, Theme.look.rightToLeft)
    readonly property real room: width - 2 * inset

    // A few centred lines get about the same length, so that no word stands alone on the last.
    function balance() {
        words.wrapMode = Text.Wrap;
        words.width = room;
        const lines = words.lineCount;
        if (lines < 2 || lines > 4 || words.horizontalAlignment !== Text.AlignHCenter || p.ranges)
            return;
        let narrow = room / 2, wide = room;
        words.wrapMode = Text.WordWrap;
        while (wide - narrow > 4) {
            words.width = Math.round((narrow + wide) / 2);
            if (words.lineCount > lines || words.contentWidth > words.width)
                narrow = words.width;
            else
                wide = words.width;
        }
        words.wrapMode = Text.Wrap;
        words.width = wide;
    }

    Component.onCompleted: balance()
    onRoomChanged: balance()

    isEmpty: text === ""
    implicitHeight: p.ranges ? ranged.height : words.height
    onTextChanged: if (!body.isNew) hasChanged = true

    Accessible.role: hasChanged ? Accessible.AlertMessage : Accessible.StaticText
    Accessible.name: text
    Accessible.ignored: p.alpha === 0 || !body.enabled

    Words {
        id: words

        anchors.horizontalCenter: parent.horizontalCenter
        visible: !kind.p.ranges
        text: Theme.screen.breakable(kind.sentence.replace(/Wi-Fi/g, "Wi\u2011Fi"), font, kind.room)  // with a hyphen that ends no line
        color: Theme.color(kind.p.color, Theme.hasStyle(kind.p, "quiet") ? Theme.quiet : Theme.text)
        horizontalAlignment: Theme.hasStyle(kind.p, "leading") ? Text.AlignLeft : Text.AlignHCenter
        lineHeight: kind.element.kind === "title" ? 1 : 1.1
        font.pixelSize: kind.p.font ? Theme.pixels(kind.p.font.points) : kind.size
        font.weight: kind.p.font?.bold ? Font.DemiBold : kind.weight
        font.italic: !!kind.p.font?.italic
        onTextChanged: kind.balance()
        onFontChanged: kind.balance()
    }

    Loader {
        id: ranged

        x: kind.inset
        width: kind.room
        active: !!kind.p.ranges
        sourceComponent: RangedWords {
            plain: kind.text
            ranges: kind.p.ranges ?? []
            color: words.color
            font: words.font
            horizontalAlignment: words.horizontalAlignment
        }
    }
}
