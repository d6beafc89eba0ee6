#pragma once

#include <string_view>

#include "platform/queues/Time.h"

// Sounds and haptics. A simulated device has neither, so they are lines in its log.
namespace ui {

enum class Haptic { success, warning, error };

void playHaptic(Haptic haptic);
// The completion always comes, later, on the main queue.
void playSound(std::string_view name, Task completion = {});

}  // namespace ui
