#pragma once

#include "tools/device/Command.h"

Result<void> fieldCommand(const Path& folder, Arguments arguments);
