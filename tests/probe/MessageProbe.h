#pragma once

#include "platform/launch/ProgramEntry.h"

// These go on after they return, and end the program themselves. False: the arguments make no sense.
bool devicesCommand(Arguments arguments);
bool sendCommand(Arguments arguments);
bool listenCommand(Arguments arguments);
bool pushesCommand(const Arguments& arguments);
