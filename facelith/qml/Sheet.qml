import QtQuick

// One page with the whole screen for itself: a card, an alert, the passcode prompt, a full page or a pill.
Item {
    id: sheet

    required property var page
    property real keyboardHeight
    property real bannerBottom // where the first banner may end, which a card keeps in sight

    readonly property var p: page.p
    readonly property string style: p.style ?? "card"
    readonly property bool isCard: !["alert", "passcode", "full", "pill"].includes(style)
    readonly property bool isPill: style === "pill"
    readonly property bool isFull: style === "full"
    readonly property bool isAtBottom: isCard && !Theme.look.tablet
    readonly property bool slides: (isAtBottom || isPill) && !p.dissolves && !Theme.look.lessMotion
    property real entrance: 1
    readonly property real presence: (p.presence ?? 1) * entrance
    readonly property real room: height - keyboardHeight
    readonly property real pillBottom: isPill ? panel.y + panel.height : 0
    readonly property real topEdge: Math.max(isCard ? bannerBottom : 0, isFull || height > 700 ? Theme.statusHeight : 0) + Theme.step
    readonly property real cardTop: isCard || style === "alert" ? panel.rest : Infinity
    readonly property real pillWidth: body.naturalWidth > 0 ? body.naturalWidth + 5 * Theme.step : 260 * Theme.titleScale
    // A tap anywhere on a pill is one on this element.
    readonly property var pressable: isPill ? body.content?.items.find(element => element.p.pressable) ?? null : null

    function reportHeight() {
        Theme.screen.act(page, "measured", body.implicitHeight);
    }

    anchors.fill: parent
    visible: !p.hidden

    NumberAnimation {
        target: sheet
        property: "entrance"
        running: !Theme.screen.still
        from: sheet.p.presence !== undefined ? 1 : 0 // the pages of the home process do not say how they come
        to: 1
        duration: Theme.quickMilliseconds
    }

    Rectangle {
        anchors.fill: parent
        visible: !sheet.isPill
        color: "black"
        opacity: {
            if (sheet.p["dimming.alpha"] !== undefined)
                return sheet.p["dimming.alpha"] * (sheet.p["dimming.blurs"] ? Theme.blurredDimming : sheet.p["dimming.black"]);
            return sheet.presence * (sheet.isFull ? 0 : sheet.style === "alert" ? Theme.alertDimming : Theme.dimming);
        }

        ClickArea {
            onTapped: if (sheet.page.reachable) Theme.screen.act(sheet.page, "tapBeside")
        }
    }

    Rectangle {
        id: panel

        // The owner's sum, with the digit pad as high as it is drawn.
        readonly property real lift: (sheet.p.bottomMargin ?? Theme.step) - (sheet.p.keyboardMargin ?? 0) + sheet.keyboardHeight
        readonly property real rest: {
            if (sheet.isFull)
                return 0;
            if (sheet.isPill)
                return Theme.statusHeight;
            return sheet.isAtBottom ? sheet.height - height - lift : Math.max(sheet.topEdge, Math.round((sheet.room - height) / 2));
        }
        readonly property real away: sheet.isPill ? -height : sheet.height
        property real pageHeight: body.implicitHeight

        anchors.horizontalCenter: parent.horizontalCenter
        y: (sheet.slides ? away + (rest - away) * sheet.presence : rest) + (sheet.p.translation ?? 0) * sheet.height
        width: sheet.isFull ? sheet.width : body.width
        height: sheet.isFull ? sheet.height : Math.max(pageHeight, sheet.isPill ? Theme.pillHeight : 0)
        radius: sheet.isFull ? 0 : sheet.isPill ? height / 2
              : sheet.style === "alert" ? Theme.alertRadius : sheet.p.cornerRadius ?? Theme.cardRadius
        color: Theme.card
        border.width: Theme.dark && !sheet.isFull ? 1 : 0
        border.color: Theme.hairline
        opacity: (sheet.slides ? 1 : sheet.presence) * (sheet.p.alpha ?? 1)
               * (surface.pressed && sheet.pressable ? Theme.pressedOpacity : 1)
        clip: growing.running

        Accessible.role: sheet.isPill ? Accessible.Notification : Accessible.Dialog
        Accessible.name: body.title
        Accessible.ignored: !body.enabled

        Behavior on pageHeight {
            enabled: Theme.slides && sheet.presence === 1
            NumberAnimation { id: growing; duration: Theme.quickMilliseconds; easing.type: Easing.OutCubic }
        }

        DragArea {
            id: surface

            anchors.fill: parent
            page: sheet.page
            measuredIn: sheet
            onTapped: if (sheet.page.reachable && sheet.pressable) Theme.screen.act(sheet.pressable, "tap")
        }

        Loader {
            width: parent.width
            active: sheet.isFull
            sourceComponent: StatusLine {}
        }

        PageBody {
            id: body

            anchors.horizontalCenter: parent.horizontalCenter
            y: sheet.isFull ? Math.max(Theme.statusHeight, Math.round((sheet.room - height) / 2))
             : sheet.isPill ? (panel.height - height) / 2 : 0
            page: sheet.page
            width: sheet.style === "alert" ? Theme.alertWidth : sheet.isPill ? Math.min(Theme.cardWidth, sheet.pillWidth)
                 : sheet.style === "passcode" ? Math.min(Theme.cardWidth, 340 * Theme.titleScale) : Theme.cardWidth
            heightMax: sheet.room - sheet.topEdge - Theme.step
            padding: sheet.isCard || sheet.isFull || sheet.style === "passcode" ? 3 * Theme.step : 2 * Theme.step
            topPadding: sheet.isPill ? Theme.step : sheet.isCard && !Theme.compact ? 4 * Theme.step : 3 * Theme.step
            bottomPadding: sheet.isPill ? Theme.step : padding
            takesFocus: !sheet.isPill
            onImplicitHeightChanged: Qt.callLater(sheet.reportHeight)
            onContentChanged: Qt.callLater(sheet.reportHeight)
        }
    }
}
