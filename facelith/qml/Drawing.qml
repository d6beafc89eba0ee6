import QtQuick

// A shipped drawing by its name, or a picture from bytes, at the height that it is given.
Image {
    property string name
    property string bytes
    property var tint // a colour; without one it keeps its own
    readonly property bool missing: status === Image.Error

    objectName: "drawing"
    width: implicitHeight > 0 ? Math.round(height * implicitWidth / implicitHeight) : 0
    sourceSize.height: 2 * height
    fillMode: Image.PreserveAspectFit
    source: {
        const shade = tint ? String(tint).slice(-6) : "none";
        if (height <= 0)
            return "";
        if (bytes)
            return `image://drawings/data/${shade}/${bytes}`;
        return name ? `image://drawings/name/${shade}/${encodeURIComponent(name)}` : "";
    }
    Accessible.ignored: true
}
