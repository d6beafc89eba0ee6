#pragma once

#include <variant>

#include "platform/queues/Time.h"
#include "tools/cli/Commands.h"

// The first task of `messages` for that command line. Else the exit status, once the help or what is wrong has been
// printed.
std::variant<Task, int> parseMessagesCommandLine(Arguments arguments);

// The commands, each in its file. They get what follows the name, before there is a device or a Program.
Result<Task> parseSendMessage(Arguments arguments);
Result<Task> parseListChats(Arguments arguments);
Result<Task> parseReadChat(Arguments arguments);
Result<Task> parseRenameGroup(Arguments arguments);
Result<Task> parseAddMember(Arguments arguments);
Result<Task> parseRemoveMember(Arguments arguments);
Result<Task> parseWatchMessages(Arguments arguments);
Result<Task> parseDeleteMessages(Arguments arguments);
Result<Task> parsePlayMessage(Arguments arguments);
Result<Task> parseSaveMessage(Arguments arguments);
Result<Task> parseKeepMessages(Arguments arguments);
Result<Task> parseFallback(Arguments arguments);
Result<Task> parseMessagingStatus(Arguments arguments);
Result<Task> parseDaemonRequest(Arguments arguments);

Result<std::optional<Duration>> takeWaitOption(Arguments& arguments);  // --wait SECONDS
