import QtQuick

// A plain text with stretches in another colour, weight or size.
TextEdit {
    id: words

    property string plain
    property var ranges: []
    readonly property var formats: Array.from(ranges, range => {
        const format = {start: range.start, length: range.length, bold: !!range.bold, italic: !!range.italic};
        if (range.color)
            format.color = Theme.color(range.color, color);
        if (range.points)
            format.pixels = Theme.pixels(range.points);
        return format;
    })

    function format() {
        text = plain;
        Theme.screen.formatRanges(textDocument, formats, width);
    }

    objectName: "words"
    textFormat: TextEdit.PlainText
    wrapMode: TextEdit.Wrap
    readOnly: true
    enabled: false
    Accessible.ignored: true
    onPlainChanged: format()
    onWidthChanged: format()
    onFontChanged: format()
    onFormatsChanged: format()
    Component.onCompleted: format()
}
