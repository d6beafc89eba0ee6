/*
 * Declares the parser that turns command-line arguments into a task or an integer.
 */
#pragma once

#include "tools/cli/TaskCommands.h"

std::variant<Task, int> parseAlbumsCommandLine(Arguments arguments);
