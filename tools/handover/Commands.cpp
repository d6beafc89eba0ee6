/*
 * Ties the words offer, list and take to their parsers. cli::parseCommandLine picks the row, and
 * the caller gets either a Task to run or an int.
 */
#include "tools/handover/Commands.h"

namespace {

// The help below repeats numbers that are kept elsewhere: the 20 seconds of take are
// Taking::patience, so the two have to change together.
constexpr std::string_view introduction =
    "Offers what you have open to your other devices, and takes what they have open.";

// clang-format off
constexpr cli::TaskCommand commands[] = {
    {"offer", "TEXT|- [--copy] [--paired-only]", "Offers the text until Ctrl-C. With - each line of standard input replaces it, and an empty one closes it. --copy marks it as copied; --paired-only keeps it for the paired watch.", parseActivityOffer},
    {"list", "[--copy] [--once]", "Shows which of your devices have something open, or with --copy something copied. --once ends after 3 seconds.", parseActivityList},
    {"take", "[DEVICE]", "Waits up to 20 seconds for something that is open on another device, and writes it to standard output.", parseActivityTake},
};
// clang-format on

}  // namespace

std::variant<Task, int> parseHandoverCommandLine(Arguments arguments) {
    return cli::parseCommandLine("handover", introduction, commands, std::move(arguments));
}
