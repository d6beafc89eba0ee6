#include "messaging/parleyd/IMDSpamMessageCreator.h"

#include "platform/chatter/IMDChat.h"
#include "platform/values/Text.h"

Dictionary IMDSpamMessageCreator::reportFor(const std::vector<IMItem>& messages) const {
    Dictionary report;
    for (auto message = messages.rbegin(); message != messages.rend() && report.size() < maxMessagesToReport;
         ++message) {
        if (!message->isMessage() || message->isFromMe()) continue;
        if (onlyReportForQuilletService && message->service != quilletServiceName) continue;
        const std::u32string text = toCodePoints(message->text);
        report[message->guid] = Dictionary{
            {"message-id", message->guid},
            {"sender", message->handle},
            {"recipient", lastAddressedHandle},
            {"group-id", groupID},
            {"service", message->service},
            {"time", message->time},
            {"text", toUtf8(text.substr(0, maxMessageLength))},
            {"length", text.size()},
            {"auto-report", isAutoReport},
            {"notify-internal-security", notifyInternalSecurity},
        };
    }
    return report;
}
