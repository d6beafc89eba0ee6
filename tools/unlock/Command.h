#pragma once

#include <variant>

#include "platform/queues/Time.h"
#include "tools/cli/TaskCommands.h"

// One sub-command of `unlock`. The table is in Commands.cpp.
struct UnlockCommand {
    std::string_view name, arguments, summary;
    std::string_view classes;  // of the devices that it is for, with blanks between
    // Gets what follows the name, before there is a Program. What it answers is the first task of the main queue, and
    // ends the program with endWith().
    Result<Task> (*parse)(Arguments arguments);
};

// The first task for that command line. Else the exit status, once the help or what is wrong has been printed.
std::variant<Task, int> parseUnlockCommandLine(Arguments arguments);
