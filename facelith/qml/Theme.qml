pragma Singleton
import QtQuick

// Every colour, size and time of the look.
QtObject {
    readonly property var screen: screenModel
    readonly property var look: screen.look
    property Item clicked // where the last click was
    readonly property bool dark: look.dark
    readonly property bool turned: look.width > look.height
    readonly property bool compact: !look.tablet && (turned || look.width < 375)

    readonly property color card: dark ? "#1f2023" : "#ffffff"
    readonly property color fill: dark ? "#2e3035" : "#eef0f4"
    readonly property color text: dark ? "#f4f4f6" : "#17181a"
    readonly property color quiet: dark ? "#b4b6bd" : "#5a5d66"
    readonly property color accent: dark ? "#7db4ff" : "#0b5cd5"
    readonly property color textOverAccent: dark ? "#0d1522" : "#ffffff"
    readonly property color red: dark ? "#ff8a80" : "#c62828"
    readonly property color green: dark ? "#7bd88f" : "#1b7a34"
    readonly property color frame: dark ? "#7c7f88" : "#8a8d96"
    readonly property color hairline: dark ? "#3a3c42" : "#dfe2e8"
    readonly property color wallpaperTop: dark ? "#23407a" : "#a5c8ff"
    readonly property color wallpaperBottom: dark ? "#4d3268" : "#e6cdf5"
    readonly property color pad: dark ? "#151618" : "#dfe2e8"
    readonly property color key: dark ? "#3a3c42" : "#ffffff"
    readonly property var tiles: ["#2f6fde", "#14857c", "#c8571b", "#7a4fd1", "#c23a6e", "#566074"]
    readonly property real dimming: 0.6
    readonly property real blurredDimming: 0.8
    readonly property real alertDimming: 0.4
    readonly property real pressedOpacity: 0.5
    readonly property real disabledOpacity: 0.4

    readonly property string family: "Inter"
    readonly property real textScale: look.textScale
    readonly property real titleScale: 1 + (textScale - 1) * 0.4
    readonly property int titleSize: 26 * titleScale
    readonly property int alertTitleSize: textSize + 2
    readonly property int textSize: 17 * textScale
    readonly property int alertTextSize: 15 * textScale
    readonly property int smallSize: 14 * textScale
    readonly property int codeSize: 32 * titleScale
    readonly property int keySize: 24

    readonly property int step: 8
    readonly property int cardWidth: Math.min(440, look.width - 2 * step)
    readonly property int cardRadius: 34
    readonly property int alertWidth: Math.min(280 * titleScale, look.width - 4 * step)
    readonly property int alertRadius: 18
    readonly property int notificationRadius: 22
    readonly property int bannerHeadHeight: Math.max(iconSize, Math.ceil(1.21 * textSize)) + 2 * step
    readonly property int pillHeight: 48
    readonly property int statusHeight: 40
    readonly property int pictureHeight: compact ? 96 : 160
    readonly property int signHeight: compact ? 64 : 96
    readonly property int iconSize: 40
    readonly property int buttonHeight: Math.max(50, Math.ceil(1.21 * textSize) + 3 * step) // of one line
    readonly property int buttonRadius: 14
    readonly property int closeSize: 30
    readonly property int hitSize: 48
    readonly property int rowHeight: 44
    readonly property int rowsInSight: turned && compact ? 3 : 5
    readonly property int boxRadius: 10
    readonly property int ringWidth: 3
    // Where the digits would leave no room for a card, they stand in one row.
    readonly property int fullPadHeight: 216
    readonly property int padHeight: look.height < 500 ? 56 : fullPadHeight

    readonly property bool slides: !screen.still && !look.lessMotion
    readonly property int quickMilliseconds: screen.still ? 0 : 200

    function color(role, otherwise) {
        const colors = {clear: "transparent", text, quiet, accent, red, green, card, fill, frame};
        return colors[role] ?? otherwise;
    }

    // Large type grows as titles do.
    function pixels(points) {
        return Math.round(points * (points >= 26 ? titleScale : textScale));
    }

    function tileColor(name) {
        let sum = 0;
        for (let index = 0; index < name.length; ++index)
            sum += name.charCodeAt(index);
        return tiles[sum % tiles.length];
    }

    function hasStyle(properties, word) {
        return String(properties.style).split(" ").includes(word);
    }
}
