#pragma once

#include "tools/cli/Commands.h"

// One sub-command of `device`. The table is in Commands.cpp; each topic has a file of its own.
struct DeviceCommand {
    enum class Needs {
        // These run on the process's only thread, without a Program.
        nothing,
        folder,  // which only for the user's own device may not exist
        // These run on the main queue of a Program of the device, and may wait through the engine (Semaphore). The
        // program has a line to the launcher if the device is running.
        newDevice,  // one that is made if need be
        device,
        runningDevice,
        // A running device too, but the command has a queue of its own, and may wait for the main queue.
        freeMainQueue,
    };

    std::string_view name, arguments, summary;
    Needs needs;
    // Gets what follows the name. An error is printed, and the tool ends with status 1.
    Result<void> (*run)(const Path& folder, Arguments arguments);
};

std::span<const DeviceCommand> allDeviceCommands();
