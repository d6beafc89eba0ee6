#include "tools/air/AirTool.h"

#include <csignal>

#include "platform/ether/MeetingPlace.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/queues/Program.h"
#include "platform/queues/Signals.h"
#include "tools/air/AdvertiseCommand.h"
#include "tools/air/LayoutCommands.h"
#include "tools/air/SendCommand.h"
#include "tools/air/ServeCommand.h"
#include "tools/air/SimulateCommand.h"
#include "tools/air/TapCommand.h"
#include "tools/cli/Commands.h"

namespace {

constexpr std::string_view airIntroduction =
    "Shows and changes what lies between the devices of the neighbourhood.\n"
    "A device goes by its name or by its identifier.";

struct AirCommand {
    enum class Lasts { untilItReturns, untilInterrupted };

    std::string_view name, arguments, summary;
    Lasts lasts;
    // Runs on the main queue of a Program that has no launcher, and may wait through the engine. One that stays keeps
    // what it has made in the Program. An error is printed, and the tool ends with status 1.
    Result<void> (*run)(Arguments arguments);
};

using enum AirCommand::Lasts;

// clang-format off
constexpr AirCommand airCommands[] = {
    {"list", "", "Lists the devices, with their accounts, pairings, distances and cuts", untilItReturns, listCommand},
    {"distance", "A B METRES", "Moves two devices that far apart; at first all lie 1 m apart", untilItReturns, distanceCommand},
    {"cut", "A [B] [--only SERVICE]", "Between two: no direct route. One alone: no route at all", untilItReturns, cutCommand},
    {"join", "[A [B]]", "Takes away the cuts between two devices, those of one, or all", untilItReturns, joinCommand},
    {"forget", "DEVICE", "Forgets a stopped device, with all that waits from it and for it", untilItReturns, forgetCommand},
    {"tap", "[--payloads]", "Prints a line for each thing carried: time, from, to, service, topic, type, size", untilInterrupted, tapCommand},
    {"send", "FROM TO TOPIC TYPE [HEX]", "Sends a device message in any name, also a stranger's", untilItReturns, sendCommand},
    {"advertise", "NAME TYPE [FIELD=VALUE]...", "Plays a thing that only advertises. A line of standard input changes fields; FIELD= takes one away", untilInterrupted, advertiseCommand},
    {"simulate", "THING --near DEVICE [--name NAME] [OPTION]...", "Plays earbuds, a speaker, a TV box and more, 0.3 m from a device. Without THING it lists them", untilInterrupted, simulateCommand},
    {"serve", "", "Keeps the neighbourhood up, and prints the commands for a second machine", untilInterrupted, serveCommand},
};
// clang-format on

}  // namespace

int runAirTool(Arguments arguments) {
    const cli::Tool tool("air", airIntroduction, airCommands);
    int status = 0;
    const std::optional<std::size_t> row = tool.takeCommandOrHelp(arguments, status);
    if (!row) return status;
    const AirCommand& command = airCommands[*row];

    launch::runProcess("air", ether::MeetingPlace::usualStateFolder(), [&] {
        Program& program = Program::current();
        const auto signals = program.shared<Signals>();
        signals->listenToProcess();
        const Result<void> result = command.run(arguments);
        if (!result || command.lasts == untilItReturns) return program.exit(tool.report(result, *row));
        program.publish<Subscription>(std::make_shared<Subscription>(
            signals->handle(SIGINT, program.mainQueue, [&program] { program.exit(EXIT_SUCCESS); })));
    });
}
