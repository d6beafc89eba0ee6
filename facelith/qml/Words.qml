import QtQuick

// Every text on the screen. It is always plain: names come from peers.
Text {
    objectName: "words"
    textFormat: Text.PlainText
    wrapMode: Text.Wrap
    horizontalAlignment: Text.AlignHCenter
    color: Theme.text
    font.family: Theme.family
    font.pixelSize: Theme.textSize
    font.hintingPreference: Font.PreferNoHinting
    Accessible.ignored: true
}
