#pragma once

#include "tools/device/Command.h"

Result<void> accountSignInCommand(const Path& folder, Arguments arguments);
Result<void> accountSignOutCommand(const Path& folder, Arguments arguments);
Result<void> accountShowCommand(const Path& folder, Arguments arguments);
