/*
 * Turns a command line into a task and runs it as a program on a device. Parsing comes first, so
 * help and mistakes yield an exit status before runProgram() is called. The task itself starts
 * after the check of rights and, if a daemon is named, after its sign of life.
 */
#include "tools/cli/TaskCommands.h"

#include "platform/devices/Devices.h"
#include "platform/queues/Program.h"
#include "tools/cli/Terminal.h"

namespace cli {

std::variant<Task, int> parseCommandLine(std::string_view name, std::string_view introduction,
                                         std::span<const TaskCommand> commands, Arguments arguments) {
    // The joined introduction is a temporary, which Tool copies. Of the rows it keeps only views.
    const Tool tool(name, std::string(introduction) += aboutDevices, commands);
    int status = 0;
    const std::optional<std::size_t> row = tool.takeCommandOrHelp(arguments, status);
    if (!row) return status;
    const Result<Task> start = commands[*row].parse(std::move(arguments));
    if (!start) return tool.report(start.error(), *row);
    return *start;
}

int runTool(int argc, char** argv, std::variant<Task, int> (*parse)(Arguments arguments), NeededDaemon daemon) {
    const auto start = parse({argv + 1, argv + argc});
    if (const int* status = std::get_if<int>(&start)) return *status;
    const auto startWithRights = [start = std::get<Task>(start), daemon] {
        Program& program = Program::current();
        const auto checked = checkRights("com.velmar." + program.name);
        if (!checked) return Terminal::current()->fail(checked.error());
        if (daemon.name.empty()) return start();
        // Published in the program, the object outlives this function and can wait for the answer.
        program.publish<SignOfLife>(std::make_shared<SignOfLife>(daemon, start));
    };
    runProgram(argc, argv, startWithRights, startedDevice);
}

}  // namespace cli
