#include "tools/messages/Commands.h"

#include "platform/values/Text.h"
#include "tools/cli/TaskCommands.h"

namespace {

constexpr std::string_view introduction = "Sends and reads messages, as the messages app does.";

// clang-format off
constexpr cli::TaskCommand commands[] = {
    {"send", "TO[,TO]... [TEXT|-] [--sms|--expiring] [--wait SECONDS] [--attach FILE...]", "Sends the text and the files to an address, to a group of them, or to a chat by its name; - reads the text from standard input. Exits with 0 only when it has been sent.", parseSendMessage},
    {"list", "", "Shows the chats, the newest first, with their unread count and last message.", parseListChats},
    {"read", "CHAT [--last N]", "Shows a chat's history on both services, with each attachment's path, and marks it as read. --last shows the last N, and all since the first unread one.", parseReadChat},
    {"rename", "GROUP NAME", "Gives a group a name, for all its members.", parseRenameGroup},
    {"add", "GROUP ADDRESS", "Adds somebody to a group.", parseAddMember},
    {"remove", "GROUP ADDRESS", "Takes somebody out of a group. With your own address you leave it.", parseRemoveMember},
    {"watch", "", "Prints what arrives and changes, until Ctrl-C. The messages app is not woken meanwhile.", parseWatchMessages},
    {"delete", "GUID... | --chat CHAT", "Deletes messages, or a whole chat, here and on your other devices.", parseDeleteMessages},
    {"play", "GUID", "Plays a message. One that was sent with --expiring disappears 3 minutes later.", parsePlayMessage},
    {"save", "GUID", "Keeps such a message, here and on the other side.", parseSaveMessage},
    {"keep", "DAYS|forever", "Sets how long this device keeps messages, and deletes the older ones.", parseKeepMessages},
    {"fallback", "on|off", "Sets whether a message to a number that is not delivered goes again as SMS.", parseFallback},
    {"status", "", "Shows the accounts: their addresses, whether they are logged in, and how many messages wait.", parseMessagingStatus},
    {"request", "[NAME [JSON]...] [--capabilities MASK] [--wait SECONDS]", "Sends any request to the daemon, and prints each listener message as a line of JSON. Without NAME it prints the set-up information.", parseDaemonRequest},
};
// clang-format on

}  // namespace

std::variant<Task, int> parseMessagesCommandLine(Arguments arguments) {
    return cli::parseCommandLine("messages", introduction, commands, std::move(arguments));
}

Result<std::optional<Duration>> takeWaitOption(Arguments& arguments) {
    const std::optional<std::string> text = takeOption(arguments, "--wait");
    if (!text) return std::nullopt;
    const std::optional<double> seconds = parseNumber<double>(*text);
    if (!seconds || !(*seconds >= 0)) return cli::misuse("--wait takes a number of seconds");
    return fromSeconds(*seconds);
}
