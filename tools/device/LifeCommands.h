#pragma once

#include "tools/device/Command.h"

// Starting and stopping devices, and the programs in them.
Result<void> startCommand(const Path& folder, Arguments arguments);
Result<void> stopCommand(const Path& folder, Arguments arguments);
Result<void> listCommand(const Path& folder, Arguments arguments);
Result<void> programsCommand(const Path& folder, Arguments arguments);
Result<void> runCommand(const Path& folder, Arguments arguments);

void tellOfNewDevice(const Path& folder);  // so that a mistyped name is noticed
