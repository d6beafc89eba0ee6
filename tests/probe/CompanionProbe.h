#pragma once

#include "platform/launch/ProgramEntry.h"

// The probe's commands for the companion endpoint. False: it is none of them.
bool runCompanionProbe(const Arguments& arguments);
