#pragma once

#include "tools/cli/TaskCommands.h"

// The table of commands is in Commands.cpp; each has a file of its own.
std::variant<Task, int> parseBeamCommandLine(Arguments arguments);
