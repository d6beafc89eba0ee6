#pragma once

#include "platform/launch/Options.h"

Result<void> listCommand(Arguments arguments);
Result<void> distanceCommand(Arguments arguments);
Result<void> cutCommand(Arguments arguments);
Result<void> joinCommand(Arguments arguments);
Result<void> forgetCommand(Arguments arguments);
