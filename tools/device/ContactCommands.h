#pragma once

#include "tools/device/Command.h"

// The user's address book. Running programs are told of each change.
Result<void> contactsListCommand(const Path& folder, Arguments arguments);
Result<void> contactsSetCommand(const Path& folder, Arguments arguments);
Result<void> contactsRemoveCommand(const Path& folder, Arguments arguments);
Result<void> contactsMeCommand(const Path& folder, Arguments arguments);
