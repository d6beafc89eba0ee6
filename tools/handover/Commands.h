/*
 * Declares the parser of the hand-over command line and those of its commands.
 */
#pragma once

#include "tools/cli/TaskCommands.h"

std::variant<Task, int> parseHandoverCommandLine(Arguments arguments);

Result<Task> parseActivityOffer(Arguments arguments);
Result<Task> parseActivityList(Arguments arguments);
Result<Task> parseActivityTake(Arguments arguments);
