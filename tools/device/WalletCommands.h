#pragma once

#include "tools/device/Command.h"

// `device wallet`, which plays the bank and the shops.

Result<void> walletAddCardCommand(const Path& folder, Arguments arguments);
Result<void> walletPayCommand(const Path& folder, Arguments arguments);
Result<void> walletListCommand(const Path& folder, Arguments arguments);
