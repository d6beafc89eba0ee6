#pragma once

#include "platform/launch/ProgramEntry.h"

// Both go on after they return, and end the program themselves. False: the arguments make no sense.
bool linkCommand(const Arguments& arguments);
bool pairingCommand(Arguments arguments);
