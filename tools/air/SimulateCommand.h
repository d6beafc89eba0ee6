#pragma once

#include "platform/launch/Options.h"

Result<void> simulateCommand(Arguments arguments);

// A job in the background that touched its terminal would be stopped, so it reads no lines.
bool mayReadStandardInput();
