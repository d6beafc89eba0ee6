#pragma once

#include "platform/launch/Options.h"
#include "platform/queues/Time.h"

// One sub-command of `beam`. The table is in Commands.cpp; each command has a file of its own.
struct Command {
    std::string_view name, arguments, summary;
    // Gets what follows the name, before there is a device or a Program. What it answers is the first task of the
    // main queue: that keeps its objects in the Program, and ends it through Program::exit.
    Result<Task> (*parse)(Arguments arguments);
};

std::vector<Command> allCommands();

Result<Task> parseCommandLine(Arguments arguments);
std::string usageText();
Error misuse(std::string text);  // a command line that makes no sense
