/*
 * Queues the steps of a reveal and plays them one at a time, each as an 80 ms fade. The label that
 * fades in carries the whole text, coloured up to the step's end and clear after it, so the
 * characters keep their places while the colour advances.
 */
#include "Cardstage/kit/CSGTextAnimator.h"

#include <algorithm>

#include "platform/ui/Animation.h"
#include "platform/values/Text.h"

void CSGTextAnimator::setText(std::string text) {
    font_ = label1.font().value_or(ui::Font{.points = 15});
    // Ranges count code points, not bytes.
    const std::size_t length = toCodePoints(text).size();
    attributedText_ = {std::move(text), {{0, length, ui::Color::clear, font_}}};
    for (const ui::Label& label : {label1, label2}) {
        if (length == 0) {
            label.setText("");
            continue;
        }
        label.setAlpha(0);
        label.setAttributedText(attributedText_);
        label.setHidden(false);
    }
    if (length > 0) activeLabel_ = label1;
}

void CSGTextAnimator::setDisplayEndIndex(std::size_t characters) {
    displayEndIndex_ = characters;
    changes_.push_back(characters);
    _update();
}

void CSGTextAnimator::_update() {
    if (busy_ || changes_.empty()) return;
    const std::size_t length = toCodePoints(text()).size(), end = std::min(changes_.front(), length);
    changes_.pop_front();
    attributedText_.ranges = {{0, end, ui::Color::accent, font_}, {end, length - end, ui::Color::clear, font_}};

    const ui::Label target = activeLabel_ == label1 ? label2 : label1;
    // The labels swap roles at each step. setText() makes label1 the active one, so the first step
    // fades in on label2.
    const ui::Label previous = std::exchange(activeLabel_, target);
    target.setAttributedText(attributedText_);
    target.setAlpha(0);
    busy_ = true;
    const auto stepEnded = [this, target, previous] {
        target.setAlpha(1);
        previous.setAlpha(0);
        // Cleared before the call, or _update() would return at once and the waiting steps would
        // stall.
        busy_ = false;
        _update();
    };
    ui::animate(
        {80ms}, [&] { target.setAlpha(1); }, lifetime_.guard(stepEnded));
}
