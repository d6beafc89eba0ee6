#pragma once

#include "tools/device/Command.h"

Result<void> nearbyCommand(const Path& folder, Arguments arguments);
