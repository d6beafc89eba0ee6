/*
 * Sets the glyph's image and colour at once and animates only its opacity.
 */
#include "Cardstage/NFCTagReader/TagGlyph.h"

#include "platform/ui/Animation.h"

namespace {

constexpr Duration glyphFadeTime = 400ms;

ui::Color colorOf(TagGlyph::ColorMode mode) {
    if (mode == TagGlyph::ColorMode::success) return ui::Color::green;
    return mode == TagGlyph::ColorMode::quiet ? ui::Color::quiet : ui::Color::accent;
}

}  // namespace

void TagGlyph::setState(State state, ColorMode colorMode, ui::Animated animated, Task completion) const {
    const ui::Image image = state == State::customImage
                                ? customImage_
                                : ui::Image::named(state == State::success ? "DoneCheck" : "TagWaiting");
    view_.setImage(image.flat(colorOf(colorMode)));

    const bool fades = animated == ui::Animated::yes;
    if (fades) view_.setAlpha(0);
    // Without a fade the duration is zero, but the call still goes through ui::animate, which
    // takes the completion along; with one the opacity climbs from 0 to 1 in 400 ms.
    ui::animate(
        {fades ? glyphFadeTime : Duration()}, [&] { view_.setAlpha(1); }, std::move(completion));
}
