/*
 * Translates colours to the names stored in element properties and back, and makes changed copies
 * of images.
 */
#include "platform/ui/Style.h"

namespace ui {
namespace {

// Indexed by the value of Color, so both lists need the same order: Color::accent is 3, and so is
// "accent" here.
constexpr std::string_view colorNames[] = {"clear", "text", "quiet", "accent", "red", "green", "card", "fill", "frame"};

}  // namespace

std::string_view nameOf(Color color) { return colorNames[static_cast<std::size_t>(color)]; }

// A name that is not in the list gives nothing.
std::optional<Color> colorNamed(std::string_view name) {
    for (std::size_t index = 0; index < std::size(colorNames); ++index)
        if (colorNames[index] == name) return static_cast<Color>(index);
    return {};
}

Image Image::flat(Color color) const {
    Image image = *this;
    image.tint = color;
    return image;
}

Image Image::flippedForRightToLeft() const {
    Image image = *this;
    image.flips = true;
    return image;
}

Image Image::asAppIcon() const {
    Image image = *this;
    image.onTile = true;
    return image;
}

}  // namespace ui
