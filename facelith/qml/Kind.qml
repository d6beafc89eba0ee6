import QtQuick

// What the file of each kind of element, NameKind.qml, begins with. It is given a width and says its height.
Item {
    required property var element
    required property var body // the PageBody
    required property string place
    readonly property var p: element.p
    property bool isEmpty: false // it takes no room
    property bool takesTaps: false // it has a Control of its own

    // A screen reader finds only the pages that can be used.
    Accessible.ignored: Accessible.role === Accessible.NoRole || !body.enabled
}
