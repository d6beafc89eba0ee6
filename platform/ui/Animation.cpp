/*
 * Puts an animation on the current turn for as long as the changes run.
 */
#include "platform/ui/Animation.h"

#include "platform/ui/Turn.h"

namespace ui {

void animate(const Motion& motion, const Task& changes, Task completion) {
    const auto turn = Turn::current();
    auto outer = std::exchange(
        turn->animation, screen::Animation{{}, toSeconds(motion.duration), toSeconds(motion.delay), motion.curve});
    if (changes) changes();
    // Restoring the outer animation lets calls nest: what the outer changes write next keeps its
    // own motion.
    turn->animation = std::move(outer);
    if (completion) turn->queue->after(motion.delay + motion.duration, std::move(completion));
}

}  // namespace ui
