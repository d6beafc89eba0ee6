/*
 * Looks up the command that the first argument names and hands the remaining arguments to its
 * parser. The usage text is built from the same table, so a command entered there is both found
 * and explained. A missing or unknown command gives a misuse error.
 */
#include "tools/beam/Command.h"

#include "platform/log/Log.h"

Result<Task> parseCommandLine(Arguments arguments) {
    if (arguments.empty()) return misuse("a command is missing");
    for (const Command& command : allCommands())
        if (command.name == arguments[0]) return command.parse({arguments.begin() + 1, arguments.end()});
    return misuse("there is no command " + arguments[0]);
}

std::string usageText() {
    std::string text = "Beams files and links between devices nearby.\n\n";
    for (const Command& command : allCommands())
        text += formatText("  beam %s %s\n      %s\n", command.name, command.arguments, command.summary);
    return text + "\nIt uses the device that QUOLM_DEVICE names, else your own, and starts it if need be.\n";
}

Error misuse(std::string text) { return posixError(posix::invalidArgument, std::move(text)); }
