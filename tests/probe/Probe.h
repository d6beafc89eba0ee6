#pragma once

#include "platform/launch/ProgramEntry.h"

// A client of conveyd for scenarios. Without arguments it prints its commands.
void startProbe(const Arguments& arguments);
