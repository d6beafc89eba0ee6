/*
 * Ties the words of the hotspot tool to their parsers. Each row holds a word, its operands, its
 * help and the function that reads its arguments, and cli::parseCommandLine chooses among them.
 * The caller gets either a Task to run or an int.
 */
#include "tools/hotspot/Commands.h"

namespace {

// The help below makes promises that the commands have to keep, such as the exit status of join,
// so a change of behaviour needs a change here. A new command needs a row and a parser that
// Commands.h declares.
constexpr std::string_view introduction =
    "Joins the hotspot of your phone, and sets this device's own. The hotspot is simulated and carries no traffic.";

// clang-format off
constexpr cli::TaskCommand commands[] = {
    {"list", "[--once]", "Shows which of your devices can share their connection, as they are found or change, or once after 3 seconds.", parseSourceList},
    {"join", "[DEVICE | --network NAME]", "Asks one of your devices for its hotspot, or joins a known network. Exits with 0 only when it has joined.", parseJoin},
    {"leave", "", "Leaves the network that this device is on.", parseLeave},
    {"on", "", "Turns this device's hotspot on.", parseOn},
    {"off", "", "Turns it off.", parseOff},
    {"status", "", "Shows the switch, whether the hotspot is up, how many have joined, and which network this device is on.", parseStatus},
    {"password", "[--show]", "Sets the hotspot's password, which it reads from the terminal or standard input. --show prints it instead.", parsePassword},
    {"remember", "NAME [--private]", "Makes a network known, with a password that it reads likewise. With --private it is never shared with guests.", parseRemember},
    {"forget", "NAME", "Forgets a known network.", parseForget},
};
// clang-format on

}  // namespace

std::variant<Task, int> parseHotspotCommandLine(Arguments arguments) {
    return cli::parseCommandLine("hotspot", introduction, commands, std::move(arguments));
}
