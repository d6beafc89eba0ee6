/*
 * Ties each command's name to its argument pattern, summary and parser, and hands this table to
 * the shared command-line parser. The patterns and summaries are plain text that nothing here
 * compares with the parsers, so a changed option has to be changed in both places.
 */
#include "tools/beam/BrowseCommand.h"
#include "tools/beam/Command.h"
#include "tools/beam/EjectCommand.h"
#include "tools/beam/ListCommand.h"
#include "tools/beam/ReceiveCommand.h"
#include "tools/beam/SendCommand.h"

namespace {

constexpr std::string_view introduction =
    "Beams files and links between devices nearby, and shows the file servers around.";

// clang-format off
constexpr cli::TaskCommand commands[] = {
    {"send", "FILE|FOLDER|LINK|-... [--to NAME] [--as APP]", "Sends them to a device nearby, as the app with that bundle identifier; - reads links from standard input. Exits with 0 only when all has arrived.", parseSendCommand},
    {"list", "[--once]", "Shows the devices nearby as they come and go, or once who is there after 3 seconds.", parseListCommand},
    {"receive", "[--yes] [--from-contacts]", "Lets everyone nearby, or only your contacts, send to this device. --yes accepts without asking.", parseReceiveCommand},
    {"browse", "[--discs] [--in DOMAIN|WORKGROUP] [--sidebar] [--once]", "Shows file servers, domains and workgroups, or shared discs, as they come and go, and which servers are mounted.", parseBrowseCommand},
    {"eject", "NAME", "Unmounts all volumes of a mounted server.", parseEjectCommand},
};
// clang-format on

}  // namespace

// Arguments are moved on unread, and the answer of the shared parser is returned as it is; each
// command's own rules are in its parse function.
std::variant<Task, int> parseBeamCommandLine(Arguments arguments) {
    return cli::parseCommandLine("beam", introduction, commands, std::move(arguments));
}
