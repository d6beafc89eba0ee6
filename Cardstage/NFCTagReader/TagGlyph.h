#pragma once

#include "platform/ui/Presentation.h"
#include "platform/ui/View.h"

// The sign on the tag reader's sheet: it invites a tag, or says that one was read. On the main queue.
class TagGlyph {
public:
    enum class State { waiting = 10, customImage = 11, success = 12 };
    enum class ColorMode { normal = 0, success = 2, quiet = 3 };

    TagGlyph(ui::ImageView view, ui::Image customImage)
        : view_(std::move(view)), customImage_(std::move(customImage)) {}

    // The completion always comes, later: guard it.
    void setState(State state, ColorMode colorMode, ui::Animated animated, Task completion = {}) const;

private:
    const ui::ImageView view_;
    const ui::Image customImage_;
};
