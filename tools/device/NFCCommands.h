#pragma once

#include "tools/device/Command.h"

Result<void> nfcReadCommand(const Path& folder, Arguments arguments);
Result<void> nfcTagCommand(const Path& folder, Arguments arguments);
