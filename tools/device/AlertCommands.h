#pragma once

#include "tools/device/Command.h"

// `device ui`: remote alerts and notifications.
Result<void> uiAlertsCommand(const Path& folder, Arguments arguments);
Result<void> uiNotificationsCommand(const Path& folder, Arguments arguments);
Result<void> uiOpenCommand(const Path& folder, Arguments arguments);
Result<void> uiDismissCommand(const Path& folder, Arguments arguments);
Result<void> uiShowCommand(const Path& folder, Arguments arguments);
Result<void> uiTestCommand(const Path& folder, Arguments arguments);
