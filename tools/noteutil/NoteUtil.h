#pragma once

#include "tools/cli/TaskCommands.h"

std::variant<Task, int> parseNoteutilCommandLine(Arguments arguments);
