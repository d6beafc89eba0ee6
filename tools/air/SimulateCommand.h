#pragma once

#include "platform/launch/Options.h"

Result<void> simulateCommand(Arguments arguments);
