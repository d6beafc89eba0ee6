#pragma once

#include "tools/device/Command.h"

// Prints the log; with --follow also what comes later, across rotations.
Result<void> logCommand(const Path& folder, Arguments arguments);
