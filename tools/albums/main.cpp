#include "platform/devices/Devices.h"
#include "platform/queues/Program.h"
#include "tools/albums/Commands.h"
#include "tools/cli/Commands.h"

int main(int argc, char** argv) {
    const cli::Tool tool(
        "albums",
        "usage: albums COMMAND\n\nPlays the photos app: your own photo stream, and albums that you share.\n"
        "An album goes by its name or its GUID. What is added prints its GUID.",
        allAlbumsCommands());
    Arguments arguments(argv + 1, argv + argc);
    if (const auto help = tool.help(arguments)) {
        cli::printLine(*help);
        return 0;
    }
    const Result<std::size_t> row = tool.takeCommand(arguments);
    if (!row) return tool.report(row.error());
    const AlbumsCommand& command = allAlbumsCommands()[*row];
    const Result<Arguments> operands = cli::operands(arguments);
    if (!operands || operands->size() < command.operandsMin || operands->size() > command.operandsMax)
        return tool.report(operands ? cli::misuse() : operands.error(), *row);

    const auto run = [&] {
        App app;
        const Result<void> ready = app.checkSignedIn();
        Program::current().exit(tool.report(ready ? command.run(app, *operands) : ready, *row));
    };
    runProgram(argc, argv, run, startedDevice);
}
