#pragma once

#include "platform/launch/ProgramEntry.h"

// These go on after they return, and end the program themselves. False: the arguments make no sense.
bool serviceCommand(Arguments arguments);
bool sessionCommand(Arguments arguments);
bool unlockFramesCommand(Arguments arguments);
