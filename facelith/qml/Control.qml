import QtQuick

// What a finger, Return, the space bar or a screen reader presses.
Item {
    id: control

    required property var element
    required property var body
    property string name
    property bool takesFirstFocus: false
    property bool preferred: false
    property bool cancels: false // Escape presses it
    property bool mayScroll: true
    property bool takesFinger: true
    readonly property bool pressed: area.pressed && area.containsMouse

    function press() {
        Theme.screen.act(element, "tap");
    }

    // A key that it does not take goes on to the field, if there is one.
    function pressByKey(event) {
        event.accepted = !event.isAutoRepeat && Theme.screen.keysPress;
        if (event.accepted)
            press();
    }

    objectName: "control"
    opacity: pressed ? Theme.pressedOpacity : 1
    activeFocusOnTab: body.takesFocus
    onActiveFocusChanged: if (activeFocus) body.reveal(control)

    Keys.onReturnPressed: event => pressByKey(event)
    Keys.onEnterPressed: event => pressByKey(event)
    Keys.onSpacePressed: event => pressByKey(event)
    Accessible.role: Accessible.Button
    Accessible.name: name
    Accessible.focusable: true
    Accessible.ignored: !enabled
    Accessible.onPressAction: press()

    ClickArea {
        id: area
        enabled: control.takesFinger
        cursorShape: Qt.PointingHandCursor
        onTapped: control.press()
    }
}
