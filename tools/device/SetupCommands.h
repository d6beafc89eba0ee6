#pragma once

#include "tools/device/Command.h"

// They play the apps that ask conveyd for a setup card.
Result<void> setupRepairCommand(const Path& folder, Arguments arguments);
Result<void> setupProfileCommand(const Path& folder, Arguments arguments);
Result<void> setupAccessoryCommand(const Path& folder, Arguments arguments);
