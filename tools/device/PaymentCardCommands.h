#pragma once

#include "tools/device/Command.h"

Result<void> paymentCardIssueCommand(const Path& folder, Arguments arguments);
Result<void> paymentCardTapCommand(const Path& folder, Arguments arguments);
