#pragma once

#include "platform/plinthos/Scene.h"
#include "platform/queues/Time.h"

namespace ui {

using Curve = screen::Animation::Curve;

struct Motion {
    Duration duration{}, delay{};
    Curve curve = Curve::easeInOut;
};

// How a card rises, settles and leaves.
inline constexpr Motion cardMotion{.duration = 350ms, .curve = Curve::easeOut};

// Runs `changes` at once: the numbers that it writes have their end values from now on, and a renderer draws the way
// there. The completion is a timer on the main queue and always comes, so guard it (ViewController::guard).
void animate(const Motion& motion, const Task& changes, Task completion = {});

}  // namespace ui
