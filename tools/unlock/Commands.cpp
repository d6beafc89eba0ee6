#include <algorithm>

#include "platform/log/Log.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "tools/unlock/AutoCommands.h"
#include "tools/unlock/Command.h"
#include "tools/unlock/PairedCommands.h"
#include "tools/unlock/UnlockClient.h"

namespace {

constexpr std::string_view introduction = "Lets one of your devices unlock another.";

template <void (*run)()>
Result<Task> withoutArguments(Arguments arguments) {
    TRY(cli::operands(std::move(arguments), 0));
    return Task(run);
}

template <void (*run)(const std::optional<std::string>&)>
Result<Task> withOptionalWatch(Arguments arguments) {
    const Arguments words = TRY(cli::operands(std::move(arguments), 0, 1));
    return Task(std::bind_front(run, words.empty() ? std::nullopt : std::optional(words.front())));
}

// clang-format off
constexpr UnlockCommand commands[] = {
    {"enable", "", "On a watch: from now on unlocking its phone unlocks it. Reads the watch's passcode.", "watch", withoutArguments<enableCommand>},
    {"disable", "", "On a phone or its watch: turns that off on both.", "phone watch", withoutArguments<disableCommand>},
    {"state", "", "On a phone or its watch: says whether it is on. A phone asks the watch.", "phone watch", withoutArguments<stateCommand>},
    {"stash", "", "On a phone: has the watch make a stash bag.", "phone", withoutArguments<stashCommand>},
    {"auto list", "", "On a computer: the watches that can unlock it, each with on or off.", "computer", withoutArguments<autoListCommand>},
    {"auto enable", "[WATCH]", "On a computer: from now on that watch unlocks it. Reads the computer's passcode.", "computer", withOptionalWatch<autoEnableCommand>},
    {"auto disable", "[WATCH]", "On a computer: turns that off on both; without a name, for all watches.", "computer", withOptionalWatch<autoDisableCommand>},
    {"auto attempt", "", "On a computer: looks for a watch once, and unlocks if it is worn, unlocked and within 3 m.", "computer", withoutArguments<autoAttemptCommand>},
    {"auto state", "", "On a computer: says whether an attempt is running.", "computer", withoutArguments<autoStateCommand>},
};
// clang-format on

void runWhereItBelongs(const UnlockCommand& command, const Task& run) {
    const std::vector<std::string> classes = split(command.classes, ' ');
    const std::string own = Facts().get(facts::deviceClass);
    if (std::ranges::count(classes, own)) return run();
    endWith(cli::failureStatus, formatText("`unlock %s` belongs on a %s. The class of this device is %s.", command.name,
                                           join(classes, " or a "), own));
}

}  // namespace

std::variant<Task, int> parseUnlockCommandLine(Arguments arguments) {
    const cli::Tool tool("unlock", introduction, commands);
    int status = 0;
    const std::optional<std::size_t> row = tool.takeCommandOrHelp(arguments, status);
    if (!row) return status;
    const Result<Task> run = commands[*row].parse(std::move(arguments));
    if (!run) return tool.report(run.error(), *row);
    return Task(std::bind_front(runWhereItBelongs, commands[*row], *run));
}
