import QtQuick

TextKind {
    size: body.style === "pill" ? Theme.textSize
        : ["alert", "notification"].includes(body.style) ? Theme.alertTitleSize : body.typeSize(Theme.titleSize, Theme.titleScale)
    weight: Font.Bold
    inset: body.hasCross ? Theme.closeSize + Theme.step : 0

    Accessible.role: Accessible.Heading
}
