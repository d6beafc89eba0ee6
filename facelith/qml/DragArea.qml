import QtQuick

// Tells a page's owner how far and how fast a finger pulls it down. It also keeps taps on the page from what lies below.
MouseArea {
    required property var page
    required property Item measuredIn // something that stands still

    property real startY
    property real lastY
    property real lastTime
    property real speed
    property bool dragging: false

    signal tapped

    function drop() {
        const rested = Date.now() - lastTime > 100;
        if (dragging)
            Theme.screen.act(page, "drop", rested ? 0 : speed);
        dragging = false;
    }

    onPressed: mouse => {
        startY = lastY = mapToItem(measuredIn, mouse.x, mouse.y).y;
        lastTime = Date.now();
        speed = 0;
    }
    onPositionChanged: mouse => {
        const y = mapToItem(measuredIn, mouse.x, mouse.y).y, now = Date.now();
        if (now - lastTime >= 16) {
            speed = (y - lastY) * 1000 / (now - lastTime);
            lastY = y;
            lastTime = now;
        }
        dragging = page.reachable && (dragging || Math.abs(y - startY) > Theme.step);
        if (dragging)
            Theme.screen.act(page, "drag", y - startY);
    }
    onReleased: {
        if (!dragging && containsMouse)
            tapped();
        drop();
    }
    onCanceled: drop()
}
