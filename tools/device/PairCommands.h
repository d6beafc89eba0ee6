#pragma once

#include "platform/launch/Options.h"

Result<void> pairCommand(const Path& folder, Arguments arguments);
Result<void> pairListCommand(const Path& folder, Arguments arguments);
Result<void> pairRemoveCommand(const Path& folder, Arguments arguments);
Result<void> pairActivateCommand(const Path& folder, Arguments arguments);
Result<void> pairArchiveCommand(const Path& folder, Arguments arguments);
