#pragma once

#include "tools/device/Command.h"

Result<void> powerCommand(const Path& folder, Arguments arguments);
