#pragma once

#include "tools/device/Command.h"

// Preferences and their managed copy. Running programs are told of each change.
Result<void> prefsGetCommand(const Path& folder, Arguments arguments);
Result<void> prefsSetCommand(const Path& folder, Arguments arguments);
Result<void> prefsRemoveCommand(const Path& folder, Arguments arguments);
