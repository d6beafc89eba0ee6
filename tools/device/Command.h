#pragma once

#include "platform/launch/Options.h"

// One sub-command of `device`. The table is in Commands.cpp; each topic has a file of its own.
struct Command {
    enum class Needs {
        // Runs on the process's only thread, without a Program; the folder may not exist.
        nothing,
        // These run on the main queue of a Program of the device, and may wait through the engine (Semaphore).
        device,         // made if need be; the program has a line to the launcher if the device is running
        runningDevice,  // the program has a line
    };

    std::string_view name;  // one word, or two: "prefs set"
    std::string_view arguments, summary;
    Needs needs;
    // Gets what follows the name. An error is printed, and the tool ends with status 1.
    Result<void> (*run)(const Path& folder, Arguments arguments);
};

std::span<const Command> allCommands();

Error usageError();  // makes the tool print how the command is called

void printLine(std::string_view text);
