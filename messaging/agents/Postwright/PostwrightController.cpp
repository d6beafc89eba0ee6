#include "messaging/agents/Postwright/PostwrightController.h"

#include "messaging/agents/Postwright/PostwrightLog.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/queues/Program.h"

namespace {

using TimeRule = std::function<TimeVerdict(const IMItem&, Date now)>;

Dictionary _routingDictionaryForService(const char* service, std::uint64_t extraFlags, bool updateProperties) {
    return recordFields::encode(RouteEntry{service, static_cast<std::int32_t>(extraFlags), updateProperties});
}

TimeRule watchdogRule() {
    return [duration = static_cast<double>(messageWatchdogDuration())](const IMItem& each, Date now) {
        return computeWatchdogState(each, now, duration);
    };
}

// The queries skip no row for the watermark: an older row may become due after a newer one.
void checkTimes(const char* what, const Result<std::vector<IMItem>>& messages, const TimeRule& rule,
                const Watermark* watermark, PostwrightController::Handler handler) {
    const Date now = Device::current().engine.wallTime();
    std::vector<Entry> entries;
    std::optional<std::int64_t> firstFinalRow;
    double interval = succeeded(messages) ? 0 : secondsUntilStoreIsReadAgain;
    for (const IMItem& message : messages.valueOr({})) {
        const TimeVerdict verdict = rule(message, now);
        if (verdict.entry) entries.emplace_back(message.guid, *verdict.entry);
        if (verdict.isFinal && message.rowID > 0 && !firstFinalRow) firstFinalRow = message.rowID;
        if (verdict.interval > 0 && (interval == 0 || verdict.interval < interval)) interval = verdict.interval;
    }
    if (watermark && firstFinalRow) watermark->write(*firstFinalRow);
    Program::current().mainQueue->async([what, result = Dictionary(std::move(entries)), interval, handler] {
        postwright_log.info("Results of %{public}s check: %{public}@", what, result);
        handler(result, interval);
    });
}

}  // namespace

PostwrightController& PostwrightController::sharedInstance() {
    return *Program::current().shared<PostwrightController>();
}

PostwrightController::PostwrightController() : store_(Device::current()) {}

std::optional<IMDChat> PostwrightController::copyBestChatWithGuid(const std::string& chatGUID,
                                                                  const std::optional<IMItem>& message) {
    std::optional<IMDChat> chat = chatGUID.empty() ? std::nullopt : orEmpty(store_.chats.chatWithGUID(chatGUID));
    if (chat || !message) return chat;
    postwright_log.info("Could not find message with chatGUID:%@", chatGUID);
    return orEmpty(store_.messages.chatForMessageGUID(message->guid));
}

void PostwrightController::chooseRouteForMessage(const std::string& guid, std::uint32_t error,
                                                 const std::string& chatGUID, Handler handler) {
    const std::optional<IMItem> record = orEmpty(store_.messages.itemWithGUID(guid));
    const std::optional<IMDChat> chat = copyBestChatWithGuid(chatGUID, record);
    if (!chat) postwright_log.info("Could not find a chat for message with GUID:%@   chatGUID:%@", guid, chatGUID);
    const std::optional<PWTMessage> message = PWTMessage::initWithMessage(record, chat, store_.attachments);

    Program::current().mainQueue->async(lifetime_.guard([=, this] {
        postwright_log.info("Found message for routing with GUID:%@ inChat:%@ -- %{public}@", guid, chatGUID, message);
        const Dictionary result = _chooseRouteForMessage(message, error);
        postwright_log.info("Chose route:%{public}@ for message:%{public}@", result.empty() ? nullptr : smsServiceName,
                            result.empty() ? nullptr : guid.c_str());
        handler(result, 0);
    }));
}

Dictionary PostwrightController::_chooseRouteForMessage(const std::optional<PWTMessage>& message,
                                                        std::uint32_t error) const {
    if (!message || message->service != quilletServiceName) return {};
    if (!IMSMSFallbackEnabled()) {
        postwright_log.info("Message (%{public}@) cannot be sent via SMS because sms fallback is not enabled",
                            message->GUID);
        return {};
    }
    if (!smsRoutingAgent_.shouldSendMessage(*message) || message->GUID.empty()) return {};
    const bool hasNoAccount = static_cast<SendError>(error) == SendError::noSuchRecipient;
    const bool isAboutAttachment = error >= 6 && error <= 11;  // which says nothing about the chat
    return {{message->GUID, _routingDictionaryForService(smsServiceName, hasNoAccount ? 0 : messageFlag::downgraded,
                                                         !isAboutAttachment)}};
}

void PostwrightController::checkForPendingRoutingWithHandler(Handler handler) {
    const bool hasSMS = IMSMSEnabled(), fallsBack = IMSMSFallbackEnabled();
    postwright_log.info("Checking pending route  (SMS Enabled: %{public}@    Fallback Enabled: %{public}@",
                        flagText(hasSMS), flagText(fallsBack));
    if (!hasSMS || !fallsBack) {
        postwright_log.info("Not getting pending routes (isSMSEnabled:%{public}@  isSMSFallBackEnabled:%{public}@)",
                            flagText(hasSMS), flagText(fallsBack));
        return Program::current().mainQueue->async([handler] { handler({}, 0); });
    }
    postwright_log.info("Checking for fallback messages...");
    smsRoutingAgent_.getRoutableMessages([handler](const std::vector<PWTMessage>& ready, double interval) {
        postwright_log.info("Found routable messages: %{public}@", descriptionOf(ready));
        const Dictionary route = _routingDictionaryForService(smsServiceName, messageFlag::downgraded, true);
        std::vector<Entry> entries;
        for (const PWTMessage& message : ready) {
            postwright_log.info("  Adding route: %{public}@", route);
            entries.emplace_back(message.GUID, route);
        }
        handler(Dictionary(std::move(entries)), interval);
    });
}

void PostwrightController::checkExpireStateForMessage(const std::string& guid, Handler handler) {
    postwright_log.info("Check expire state for message: %@", guid);
    checkTimes("expire state", store_.messages.messagesWithGUIDs({guid}), computeExpireState, nullptr,
               std::move(handler));
}

void PostwrightController::checkExpireStateWithHandler(Handler handler) {
    postwright_log.info("Check expire state for messages");
    expireWatermark_.read(store_.messages);
    checkTimes("expire state", store_.messages.expiringMessages(), computeExpireState, &expireWatermark_,
               std::move(handler));
}

void PostwrightController::checkWatchdogForMessage(const std::string& guid, Handler handler) {
    postwright_log.info("Check watchdog for message: %@", guid);
    checkTimes("watchdog", store_.messages.messagesWithGUIDs({guid}), watchdogRule(), nullptr, std::move(handler));
}

void PostwrightController::checkWatchdogWithHandler(Handler handler) {
    postwright_log.info("Check watchdog for messages");
    watchdogWatermark_.read(store_.messages);
    checkTimes("watchdog", store_.messages.unsentMessages(), watchdogRule(), &watchdogWatermark_, std::move(handler));
}
