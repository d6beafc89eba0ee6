/*
 * Draws every saved screen in a fixed set of looks and joins the pictures into one sheet. Each
 * screen file is decoded once and goes through a single PictureCanvas look by look; its pictures
 * form a row, which is saved by itself and then painted into the sheet. Flaws are printed as they
 * are found and decide the exit status. The first error ends the run before the sheet is written.
 */
#include "facelith/ContactSheet.h"

#include <QCoreApplication>
#include <QImage>
#include <QPainter>
#include <cstdio>

#include "facelith/Canvas.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RecordFields.h"

namespace {

constexpr int sheetGap = 24, captionHeight = 32;

struct Variant {
    const char* name;
    Look look;
};

std::vector<Variant> variants() {
    return {
        {"light", {}},
        {"dark", {.dark = true}},
        {"200 % text", {.textScale = 2}},
        {"right to left", {.rightToLeft = true}},
        {"320 wide", {.size = {320, 568}}},
        {"turned", {.size = {820, 400}}},
    };
}
// Must match variants(): four looks 400 wide, one of 320 and one of 820, with seven gaps of 24,
// make 2908 by 876 pixels. A further look would be cut off at the right edge.
constexpr QSize rowSize(4 * 400 + 320 + 820 + 7 * sheetGap, 820 + captionHeight + sheetGap);

// Also answers whether it is flawless.
Result<std::pair<QImage, bool>> drawRow(PictureCanvas& canvas, const Path& file) {
    const auto saved = recordFields::decode<screen::Screen>(TRY(plist::readDictionary(TRY(readFile(file)))));
    QImage row(rowSize, QImage::Format_RGB32);
    row.fill(QColor(0xe4e5e8));
    QPainter painter(&row);
    QFont font("Inter");
    font.setPixelSize(15);
    painter.setFont(font);

    bool flawless = true;
    QPoint corner(sheetGap, captionHeight);
    for (Variant& variant : variants()) {
        variant.look.deviceName = "Phone";
        variant.look.time = "10:30";
        const PictureCanvas::Picture picture = TRY(canvas.draw(saved, variant.look, 1));
        // No event loop runs here, so element models given to deleteLater() would pile up from
        // picture to picture.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        painter.drawText(corner - QPoint(0, 8), QString("%1, %2").arg(file.stem().c_str(), variant.name));
        painter.drawImage(corner, QImage::fromData(picture.png.data(), static_cast<int>(picture.png.size())));
        for (const std::string& flaw : picture.flaws)
            std::printf("%s/%s, %s: %s\n", file.parent_path().filename().c_str(), file.stem().c_str(), variant.name,
                        flaw.c_str());
        flawless &= picture.flaws.empty();
        corner.rx() += static_cast<int>(variant.look.size.width) + sheetGap;
    }
    painter.end();
    return std::pair(row, flawless);
}

Result<void> savePNG(const QImage& image, const Path& file) {
    return image.save(file.c_str(), "PNG", 70) ? Error()
                                               : posixError(posix::inputOutput, "Cannot write " + file.native());
}

Result<bool> drawSheet(const Path& sheetFile, const std::vector<Path>& screens) {
    PictureCanvas canvas;
    QImage sheet(rowSize.width(), rowSize.height() * static_cast<int>(screens.size()), QImage::Format_RGB32);
    bool allFlawless = true;
    int y = 0;
    // A copy, since replace_extension() changes it: home.plist gets its row as home.png beside it.
    for (Path file : screens) {
        const auto [row, flawless] = TRY(drawRow(canvas, file));
        TRY(savePNG(row, file.replace_extension(".png")));
        // Rows start at 0, 876, 1752 and so on. Together they cover the sheet, which is therefore
        // not filled beforehand.
        QPainter(&sheet).drawImage(0, std::exchange(y, y + rowSize.height()), row);
        allFlawless &= flawless;
    }
    TRY(savePNG(sheet, sheetFile));
    return allFlawless;
}

}  // namespace

int drawContactSheet(const std::vector<std::string>& arguments) {
    if (arguments.size() < 2) {
        std::fputs("usage: facelith SHEET.png SCREEN.plist...\n", stderr);
        return 2;
    }
    startQt(UseDisplay::never);
    const Result<bool> flawless = drawSheet(arguments[0], {arguments.begin() + 1, arguments.end()});
    if (!flawless) std::fprintf(stderr, "facelith: %s\n", flawless.error().text.c_str());
    // 0 means that no flaw was found, and 1 stands for flaws as well as for an error.
    return flawless.valueOr(false) ? 0 : 1;
}
