#pragma once

#include "tools/device/Command.h"

// What a device is and what state it is in.
Result<void> factsCommand(const Path& folder, Arguments arguments);
Result<void> getCommand(const Path& folder, Arguments arguments);
Result<void> setCommand(const Path& folder, Arguments arguments);
Result<void> unsetCommand(const Path& folder, Arguments arguments);
Result<void> lockStateCommand(const Path& folder, Arguments arguments);
