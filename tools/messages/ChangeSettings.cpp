#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/Names.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"

namespace {

// Stores one preference, and says what now holds.
Task changingSetting(std::string_view domain, std::string_view key, Value value, std::string outcome,
                     const char* notifyName) {
    return [=] {
        if (const Result<void> set = Defaults(domain).set(key, value); !set)
            return Terminal::current()->fail(set.error().description());
        NotifyName(notifyName).post();
        Terminal::current()->print(outcome);
        Program::current().exit(EXIT_SUCCESS);
    };
}

}  // namespace

Result<Task> parseKeepMessages(Arguments arguments) {
    const std::string word = arguments.size() == 1 ? arguments.front() : "";
    const std::int64_t days = parseNumber<std::int64_t>(word).value_or(0);
    if (days < 1 && word != "forever") return cli::misuse("keep takes a number of days above 0, or forever");
    const std::string outcome =
        days == 0
            ? "Messages are kept forever."
            : formatText("Messages are kept for %lld day%s; older ones are deleted from this device within two days.",
                         days, days == 1 ? "" : "s");
    return changingSetting(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, days == 0 ? Value() : Value(days),
                           outcome, keepMessagesChangedName);
}

Result<Task> parseFallback(Arguments arguments) {
    const bool on = arguments == Arguments{"on"};
    if (!on && arguments != Arguments{"off"}) return cli::misuse("fallback takes on or off");
    return changingSetting(
        quilletPreferencesDomain, smsFallbackEnabledKey, on,
        on ? "A message to a number that is not delivered goes again as SMS." : "No message goes as SMS by itself.",
        smsFallbackChangedName);
}
