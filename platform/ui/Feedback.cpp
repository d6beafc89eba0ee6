/*
 * Writes haptics and sounds to the log.
 */
#include "platform/ui/Feedback.h"

#include "platform/ui/Turn.h"
#include "platform/ui/UILog.h"

namespace ui {

void playHaptic(Haptic haptic) {
    // In the order of Haptic, whose value is the index.
    constexpr const char* names[] = {"success", "warning", "error"};
    ui_log.info("Haptic: %{public}s", names[static_cast<int>(haptic)]);
}

void playSound(std::string_view name, Task completion) {
    ui_log.info("Sound: %{public}@", name);
    // Queued even though nothing plays, so callers see one order.
    if (completion) Turn::current()->queue->async(std::move(completion));
}

}  // namespace ui
