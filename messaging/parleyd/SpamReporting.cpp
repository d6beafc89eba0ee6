#include "messaging/parleyd/SpamReporting.h"

#include "messaging/parleyd/DaemonProperties.h"
#include "messaging/parleyd/IMDSpamMessageCreator.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

constexpr Log spam_log{"Chat"};
constexpr std::uint64_t spamMessagesConsidered = 30;

std::size_t spamLimit(const char* key, std::size_t fallback) {
    const Value value = QDNServerBag::sharedInstanceForBagType(0).objectForKey(key);
    if (!value.isNull()) return std::max<std::int64_t>(0, integerValueOf(value));
    spam_log.info("Server Bag has no value for %{public}s, using the default %lu", key, fallback);
    return fallback;
}

bool _shouldHandleInternalPhishingAttempts() { return Facts().get(facts::internalBuild); }

void _reportToQDNQuilletSpam(const Dictionary& report, const std::string& callersBundleID) {
    if (callersBundleID.empty() || equalIgnoringCase(callersBundleID, "com.velmar.wendrik")) return;
    for (const auto& [guid, entry] : report) QDNReportQuilletSpam(entry);
}

}  // namespace

void markAsSpam(Request& request, const std::vector<std::string>& ids, ChatStyle style,
                const std::vector<std::string>& services, const std::string& chatGUID,
                const std::optional<std::string>& queryID, bool autoReport) {
    spam_log.info(
        "Request from %{public}@ to mark IDs as spam: %@  service: %{public}@ autoReport %{public}@ chatGUID %@",
        request.listenerID, join(ids, ", "), join(services, ", "), flagText(autoReport), chatGUID);
    const Conversation conversation{ids, style, services};
    if (conversation.empty()) return;
    if (style == oneToOneChatStyle && autoReport)
        recordCall("IMDSpamController", "detectSpam:chatGUID:", {ids.back(), chatGUID});

    Chatterhub& hub = request.hub;
    const auto answer = [&](const Value& total) {
        if (!autoReport)
            request.caller().send("markAsSpamQuery:chatID:services:finishedWithResult:", queryID, chatGUID, services,
                                  total);
    };
    const auto known = hub.store.chats.chatWithGUID(chatGUID);
    const auto messages = hub.store.messages.messagesIn(conversation, "", spamMessagesConsidered);
    if (!succeeded(known) || !succeeded(messages)) return answer({});
    std::optional<IMDChat> chat = *known;
    if (style == groupChatStyle && !autoReport && chat) {
        hub.blocked.blacklistGroupId(chat->groupID);
        chat->wasReportedAsJunk = true;
        if (!hub.chats.save(*chat)) return answer({});
    }

    const bool phishing = !autoReport && _shouldHandleInternalPhishingAttempts();
    const IMDSpamMessageCreator creator{
        .lastAddressedHandle = chat ? chat->lastAddressedHandle : "",
        .groupID = chat ? chat->groupID : "",
        .maxMessageLength = spamLimit("max-spam-message-size", 50),
        .maxMessagesToReport = spamLimit("max-spam-messages-per-report", 2),
        .isAutoReport = autoReport,
        .onlyReportForQuilletService = !phishing,
        .notifyInternalSecurity = phishing,
    };
    const Dictionary report = creator.reportFor(*messages);
    _reportToQDNQuilletSpam(report, request.bundleID);
    spam_log.info("Marked %lu messages as spam", report.size());
    answer(report.size());
}
