#pragma once

#include "platform/launch/ProgramEntry.h"

// Does for the scenarios what no shipped program does.
void startBrowseProbe(const Arguments& arguments);
