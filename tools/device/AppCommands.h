#pragma once

#include "tools/device/Command.h"

// `device open` and `device app`.
Result<void> openCommand(const Path& folder, Arguments arguments);
Result<void> appListCommand(const Path& folder, Arguments arguments);
Result<void> appOpenedCommand(const Path& folder, Arguments arguments);
Result<void> appSuspendCommand(const Path& folder, Arguments arguments);
Result<void> appRemoveCommand(const Path& folder, Arguments arguments);
Result<void> appShortcutCommand(const Path& folder, Arguments arguments);
Result<void> appActivityCommand(const Path& folder, Arguments arguments);
Result<void> appFetchCommand(const Path& folder, Arguments arguments);
Result<void> appSettingsCommand(const Path& folder, Arguments arguments);
Result<void> appTestCommand(const Path& folder, Arguments arguments);
