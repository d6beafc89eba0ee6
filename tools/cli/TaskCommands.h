#pragma once

#include <span>
#include <variant>

#include "platform/queues/Time.h"
#include "tools/cli/Commands.h"
#include "tools/cli/SignOfLife.h"

namespace cli {

// One command of a tool that runs as a program of a device.
struct TaskCommand {
    std::string_view name, arguments, summary;
    // Gets what follows the name, before there is a device or a Program. What it answers is the first task of the
    // main queue: that keeps its objects in the Program, and ends it through Program::exit.
    Result<Task> (*parse)(Arguments arguments);
};

// The first task for that command line. Else the exit status, once the help or what is wrong has been printed.
std::variant<Task, int> parseCommandLine(std::string_view tool, std::string_view introduction,
                                         std::span<const TaskCommand> commands, Arguments arguments);

// The last words of such a tool's introduction.
inline constexpr std::string_view aboutDevices =
    "\nIt uses the device that --device in front of the command or QUOLM_DEVICE names, else your own, and starts it if "
    "need be.";

// The whole of such a tool's main(). It runs on the device that "--device DEVICE" in front of the command or
// QUOLM_DEVICE names, else on the user's own, which is started if need be. It fails where the device would give it no
// rights: see checkRights(). Where all commands need a daemon, they begin once that has answered.
int runTool(int argc, char** argv, std::variant<Task, int> (*parse)(Arguments arguments), NeededDaemon daemon = {});

}  // namespace cli
