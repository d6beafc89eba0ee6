import QtQuick

TextKind {
    size: body.style === "pill" ? Theme.textSize
        : ["alert", "notification"].includes(body.style) ? Theme.alertTitleSize : Theme.titleSize
    weight: Font.Bold
    inset: body.hasCross ? Theme.closeSize : 0

    Accessible.role: Accessible.Heading
}
