#pragma once

#include "platform/launch/ProgramEntry.h"

// The commands that have wardend hold something. Each prints a line when it does, and stays.
void holdUnlockedCommand(const Arguments& arguments);
void powerSourceCommand(const Arguments& arguments);
