#pragma once

#include "platform/launch/Options.h"

Result<void> sendCommand(Arguments arguments);
