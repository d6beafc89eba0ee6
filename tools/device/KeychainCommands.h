#pragma once

#include "tools/device/Command.h"

Result<void> keychainListCommand(const Path& folder, Arguments arguments);
Result<void> keychainAddCommand(const Path& folder, Arguments arguments);
Result<void> keychainReadCommand(const Path& folder, Arguments arguments);
Result<void> keychainDeleteCommand(const Path& folder, Arguments arguments);
