#pragma once

#include "platform/plinthos/Screen.h"

// Refuses an action that no finger and no key could do on this screen, and says why.
Result<void> checkReach(const screen::Screen& screen, screen::LayerNumber layer, const screen::Action& action);
