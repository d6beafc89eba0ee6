#pragma once

#include "platform/launch/Options.h"

// The whole of `air`: answers the exit status, or ends the process itself.
int runAirTool(Arguments arguments);
