#include "tools/cli/TaskCommands.h"

namespace cli {

std::variant<Task, int> parseCommandLine(std::string_view name, std::string_view introduction,
                                         std::span<const TaskCommand> commands, Arguments arguments) {
    const Tool tool(name, introduction, commands);
    if (const auto help = tool.help(arguments)) {
        printLine(*help);
        return 0;
    }
    const Result<std::size_t> row = tool.takeCommand(arguments);
    if (!row) return tool.report(row.error());
    const Result<Task> start = commands[*row].parse(std::move(arguments));
    if (!start) return tool.report(start.error(), *row);
    return *start;
}

}  // namespace cli
