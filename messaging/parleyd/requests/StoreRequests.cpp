#include "messaging/parleyd/requests/StoreSide.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessageSettings.h"

void storeItem(Request& request, const std::optional<IMItem>& item, const std::string& chatGUID) {
    history_log.info("Request from %@ to store item: %@  inChatGUID: %@", request.listenerID, item, chatGUID);
    if (!item) return warning_log.warning("No items to store, ignoring");
    if (chatGUID.empty()) return warning_log.warning("No chat GUID to store in, ignoring");
    const std::optional<IMDChat> chat = request.hub.chats.existingChatWithGUID(chatGUID);
    if (!chat)
        return warning_log.warning("Asked to store chat items: %@   in guid: %@, however chat doesn't exist", item,
                                   chatGUID);

    history_log.info("= Starting to store items: %@", item);
    std::vector<IMItem> collected;
    IMDMessageStore& messages = request.hub.store.messages;
    if (!orEmpty(messages.itemWithGUID(item->guid))) history_log.info("  Assocating item: %@ to chat: %@", item, chat);
    if (const auto stored = messages.storeItemInChat(*item, *chat, request.hub.currentServerTime());
        succeeded(stored)) {
        history_log.info(" Stored item: %@   in chat: %@", *stored, chat);
        collected.push_back(*stored);
    } else {
        history_log.info(" Skipped item, didn't store: %@", item);
    }
    history_log.info("= Done storing items");
    tellOfUpdatedMessages(request, chat->accountID, chat, collected);
}

void markMessageAsCorrupt(Request& request, const std::string& guid, bool corrupt) {
    history_log.info("Request from %@ to mark message with IDs as corrupt: %@ setCorrupt: %{public}@",
                     request.listenerID, guid, flagText(corrupt));
    const auto change = [&](IMItem& message) {
        if (message.isCorrupt() != corrupt)
            message.flags ^= messageFlag::corrupt;
        else
            warning_log.warning(
                "Tried to mark a message as corrupt whose value already matched what we wanted to set it to "
                "{[messageItem isCorrupt]: %{public}@ value to set isCorrupt %{public}@",
                flagText(corrupt), flagText(corrupt));
    };
    if (!changeMessage(request, guid, change))
        warning_log.warning("We didn't have a message to mark as corrupt for guid %@ ", guid);
}

void updateMessage(Request& request, const IMItem& message) {
    Chatterhub& hub = request.hub;
    history_log.info("Request from %@ to update messages: %@", request.listenerID, message);
    const std::optional<IMItem> before = orEmpty(hub.store.messages.messageWithGUID(message.guid));
    const std::optional<IMDChat> chat = orEmpty(hub.store.messages.chatForMessageGUID(message.guid));
    if (chat && chat->serviceName == smsServiceName) IMFennamoorMessageDeleteLog();
    if (!before) return;

    // Without its error a message that had failed is unsent again.
    const bool revives = chat && before->error != SendError::none && message.error == SendError::none;
    if (revives && !succeeded(hub.unsent.hold())) return;
    IMItem given = message;
    const MessageTime now = hub.currentServerTime();
    if (revives && dateFromNanoseconds(now).secondsSince(dateFromNanoseconds(before->time)) > messageWatchdogDuration())
        given.time = now;  // else it would be given up again at once
    const Result<IMItem> after = hub.store.messages.storeMessage(
        given, {.modifyError = true, .modifyFlags = true, .flagMask = messageFlag::updatable});
    if (!succeeded(after)) return;
    history_log.info("   updated message: %@   noChange? %{public}@", *after, flagText(*after == *before));
    if (*after != *before) tellOfUpdatedMessage(request, *after);
    if (IMDServiceSession* session = revives ? hub.accounts.anySessionForServiceName(after->service) : nullptr)
        session->sendAgain(*after, *chat);
}

void updateUnformattedID(Request& request, const std::string& unformatted, const std::string& buddyID,
                         const std::string& service) {
    if (buddyID.starts_with('+') || buddyID.starts_with("P:"))
        return history_log.info("Ignoring request from client to update unformatted ID %@->%@  on service: %@",
                                unformatted, buddyID, service);
    history_log.info("Request from client to update unformatted ID %@->%@  on service: %@", unformatted, buddyID,
                     service);
    orEmpty(request.hub.store.messages.updateUnformattedID(unformatted, buddyID, service));
}

void preWarm(Request& request) {
    if (IMDServiceSession* session = request.hub.accounts.anySessionForServiceName(quilletServiceName))
        session->preWarm();
}

void requestQOSClassWhileServicingRequests(Request& request, const Echo& requestID) {
    constexpr std::uint32_t defaultQualityOfService = 0x15;  // all queues have the same
    request.chatListeners().send("qosClassWhileServicingRequestsResponse:identifier:", defaultQualityOfService,
                                 requestID);
}

void sendNotificationMessage(Request&, const std::string& uniqueID, std::int64_t command) {
    constexpr Log notifications_log{"IMDaemon_Notifications"};
    notifications_log.info("Calling sendNotificationMessageToUniqueID with uniqueId %@ and command %@", uniqueID,
                           command);
    recordCall("IMMessageNotificationController",
               "sendNotificationMessageToUniqueID:withCommmand:", {uniqueID, command});
}
