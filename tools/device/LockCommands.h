#pragma once

#include "tools/device/Command.h"

Result<void> lockCommand(const Path& folder, Arguments arguments);
Result<void> unlockCommand(const Path& folder, Arguments arguments);
