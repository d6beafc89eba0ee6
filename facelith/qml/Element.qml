import QtQuick

// One element of a page: what all kinds have in common, around the file that draws its kind.
Item {
    id: slot

    required property var modelData
    required property var body
    property string place // "content", "buttons", "row" or "overlay"
    readonly property var element: modelData
    readonly property var p: element.p
    readonly property int shakes: p.shakes ?? 0
    readonly property Kind item: loader.item as Kind
    property bool complete: false

    objectName: "element"
    implicitHeight: loader.implicitHeight
    implicitWidth: loader.implicitWidth
    visible: !p.hidden && !item?.isEmpty
    enabled: !p.disabled && (p.alpha ?? 1) > 0
    opacity: (p.alpha ?? 1) * (p.disabled ? Theme.disabledOpacity : 1)
    transform: Translate { id: sideways }
    LayoutMirroring.enabled: p.rightToLeft ?? Theme.look.rightToLeft // it may be in a language of its own
    LayoutMirroring.childrenInherit: true
    onShakesChanged: if (complete && Theme.slides) shake.restart()

    Component.onCompleted: {
        const file = element.kind.replace(/^./, first => first.toUpperCase()) + "Kind.qml";
        if (/^\w+\.qml$/.test(file) && Theme.screen.hasFile(file))
            loader.setSource(file, {element, body, place});
        complete = true;
    }

    SequentialAnimation {
        id: shake
        loops: 3
        NumberAnimation { target: sideways; property: "x"; to: 10; duration: 35 }
        NumberAnimation { target: sideways; property: "x"; to: -10; duration: 70 }
        NumberAnimation { target: sideways; property: "x"; to: 0; duration: 35 }
    }

    Rectangle {
        anchors.fill: parent
        visible: slot.element.kind !== "button" && !!(slot.p.background || slot.p.borderWidth)
        radius: Theme.boxRadius
        color: Theme.color(slot.p.background, "transparent")
        border.width: slot.p.borderWidth ?? 0
        border.color: Theme.color(slot.p.borderColor, Theme.frame)
    }

    Loader {
        anchors.fill: parent
        active: !!slot.p.pressable && !slot.item?.takesTaps
        sourceComponent: Control {
            element: slot.element
            body: slot.body
            name: slot.p.label ?? slot.p.text ?? ""
            takesFinger: slot.body.style !== "pill" // all of it takes the tap
            Ring { around: Theme.boxRadius }
        }
    }

    Loader {
        id: loader
        width: slot.width
        height: slot.height
    }
}
