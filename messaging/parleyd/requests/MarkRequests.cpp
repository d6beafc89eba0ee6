#include <algorithm>

#include "messaging/parleyd/requests/StoreSide.h"
#include "messaging/parleyd/standins/IMDOneTimeCodeManager.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"

namespace {

constexpr Log oneTimeCode_log{"ChatOTC"};
constexpr std::int64_t vexaOrigin = 1;

// Whether each ID has its service. `marking` ends the warning for lists that differ in length.
bool isPaired(const Conversation& conversation, std::string_view marking) {
    if (conversation.empty()) return false;
    if (conversation.ids.size() == conversation.services.size()) return true;
    warning_log.warning("Mismatched IDs and serviceNames array to mark %{public}s (IDs: %@   Service names: %@)",
                        marking, listed(conversation.ids), listed(conversation.services));
    return false;
}

void forEachChatWithMessage(Request& request, const std::string& guid, const std::function<void(Conversation)>& mark) {
    for (const IMDChat& chat : orEmpty(request.hub.store.messages.chatsForMessageGUID(guid))) {
        if (chat.chatIdentifier.empty() || chat.serviceName.empty())
            history_log.info("Empty IDs or services for chat: %@ (IDs: %@  Services: %@)", chat, chat.chatIdentifier,
                             chat.serviceName);
        else
            mark(chat.conversation());
    }
}

void sendReceipt(Request& request, Receipt receipt, const IMItem& message) {
    if (IMDServiceSession* session = request.hub.accounts.sessionForAccount(message.accountID))
        session->sendReceipt(receipt, message);
}

std::optional<IMDChat> chatToAnswerIn(const std::vector<IMDChat>& chats, const std::vector<IMItem>& marked) {
    std::optional<IMDChat> target;
    if (!marked.empty()) {
        const std::string& service = marked.back().service;
        history_log.info("Looking for chat that matches last message service %@", service);
        for (const IMDChat& chat : chats)
            if (chat.serviceName == service) target = chat;
        if (target) history_log.info("Found chat %@ that matched  last message service %@", target, service);
    }
    if (target || chats.empty()) return target;
    history_log.info("Could not find chat from last message so defaulted to %@", chats.front());
    return chats.front();
}

void tellOfReading(Request& request, const Conversation& conversation, IMDChat target,
                   const std::vector<IMItem>& marked) {
    Chatterhub& hub = request.hub;
    const IMItem& last = marked.back();
    if (nimbaseSyncingEnabled()) {
        history_log.info("Since Qoc is enabled, calling update last read message time stamp with last read date: %@",
                         last.timeRead);
        target.updateLastReadMessageTimeStampIfNeeded(last.timeRead);
        hub.chats.save(target);
    }
    for (const IMDChat& chat : orEmpty(hub.store.chats.chatsIn(conversation))) hub.chats.updateStateForChat(chat);
    history_log.info("Sending receipt for last message: %@", last);
    sendReceipt(request, Receipt::read, last);
    history_log.info("Notifying about messages: %@", listed(guidsOf(marked)));
    tellOfUpdatedMessages(request, last.accountID, {}, marked);
}

void markReadForIDsAndNotify(Request& request, const Conversation& conversation, const Texts& guids,
                             std::uint64_t clientUnreadCount, std::int64_t callerOrigin) {
    Chatterhub& hub = request.hub;
    if (!isPaired(conversation, "as read")) return;
    if (!hub.services.anySupportsDatabase(conversation.services))
        return history_log.info("Read receipts are not supported for services: %@", listed(conversation.services));

    const Texts markedGUIDs = orEmpty(hub.store.messages.markMessagesAsRead(
        conversation, guids.empty() ? "" : guids.back(), hub.currentServerTime(), IMDMessageStore::FromMe::no));
    history_log.info("Found message guids to mark as read: %@ for IDs %@ services %@", listed(markedGUIDs),
                     listed(conversation.ids), listed(conversation.services));
    const std::vector<IMItem> marked = orEmpty(hub.store.messages.messagesWithGUIDs(markedGUIDs));
    const std::vector<IMDChat> chats = orEmpty(hub.store.chats.chatsIn(conversation));
    const std::optional<IMDChat> target = chatToAnswerIn(chats, marked);
    history_log.info("daemon unread count : %lu, client unread count :%lu chatGuids %@", markedGUIDs.size(),
                     clientUnreadCount, listed(conversation.chatGUIDs()));

    if (target && !marked.empty()) {
        tellOfReading(request, conversation, *target, marked);
    } else if (clientUnreadCount != markedGUIDs.size()) {
        for (const IMDChat& chat : chats) {
            history_log.info("Syncing client back into state for chat with guid %@", chat.guid);
            hub.chats.updateStateForChat(chat);
        }
    }

    for (const IMDChat& chat : chats) {
        if (callerOrigin != vexaOrigin) recordCall("IMDChat", "tearDownToneNotificationSessionIfNeeded", {chat.guid});
        if (IMDServiceSession* session = hub.accounts.sessionForAccount(chat.accountID))
            session->noteMessagesMarkedAsReadForChatWithGUID(chat.guid);
    }
    if (Facts().get(facts::internalBuild))
        (void)Defaults(IMNimbaseDefinesDomain)
            .set(IMNimbaseLastDeviceActivityDate, dateFromNanoseconds(hub.currentServerTime()));
}

// Stores the change, and tells of it: the state of a chat that ends with that message, the other side, the listeners.
std::optional<IMItem> markAndTell(Request& request, const Conversation& conversation, const std::string& guid,
                                  Receipt receipt, const std::function<void(IMItem&)>& change) {
    Chatterhub& hub = request.hub;
    const std::string_view marking = receipt == Receipt::played ? "played" : "saved";
    const std::optional<IMItem> message = changeMessage(request, guid, change);
    history_log.info("Found message to mark as %{public}s: %@", marking, message);
    if (!message) return std::nullopt;

    if (const std::optional<IMDChat> own = orEmpty(hub.store.messages.chatForMessageGUID(guid))) {
        const auto endsWithIt = [&](const IMDChat& chat) {
            return orEmpty(hub.store.messages.lastMessageOf(chat)) == message;
        };
        if (std::ranges::any_of(orEmpty(hub.store.chats.chatsIn({conversation.ids, own->style, conversation.services})),
                                endsWithIt))
            hub.chats.updateStateForChat(*own);
    }
    history_log.info("Sending %{public}s receipt for: %@", marking, message);
    sendReceipt(request, receipt, *message);
    history_log.info("Notifying about message: %@", message);
    tellOfUpdatedMessage(request, *message);
    return message;
}

bool asksToMark(const Request& request, const Conversation& conversation, std::string_view marking) {
    history_log.info("Request from %@ to mark message %{public}s with IDs: %@  services: %@", request.listenerID,
                     marking, listed(conversation.ids), listed(conversation.services));
    return isPaired(conversation, marking);
}

void markInEachChat(Request& request, const std::string& guid, std::string_view marking,
                    decltype(markSavedForIDs) mark) {
    history_log.info("Request from %@ to mark message as %{public}s with GUID: %@", request.listenerID, marking, guid);
    forEachChatWithMessage(request, guid, [&](const Conversation& chat) {
        if (const auto message = orEmpty(request.hub.store.messages.messageWithGUID(guid)))
            mark(request, chat.ids, chat.style, chat.services, *message);
    });
}

}  // namespace

void markReadForIDs(Request& request, const Texts& ids, ChatStyle style, const Texts& services, const Array& messages,
                    std::uint64_t clientUnreadCount) {
    markReadForIDsAndNotify(request, {ids, style, services},
                            guidsOf(CHBCreateIMMessageItemsFromSerializedArray(messages)), clientUnreadCount, 0);
}

void markReadFromOrigin(Request& request, const std::string& guid, std::int64_t callerOrigin) {
    history_log.info("Request from %@ to mark message as read with GUID: %@ isFromVexa %{public}@", request.listenerID,
                     guid, flagText(callerOrigin == vexaOrigin));
    forEachChatWithMessage(request, guid, [&](const Conversation& conversation) {
        markReadForIDsAndNotify(request, conversation, {guid}, 0, callerOrigin);
    });
}

void markReadForMessageGUID(Request& request, const std::string& guid) {
    history_log.info("Request to mark message as read with GUID: %@", guid);
    markReadFromOrigin(request, guid, 0);
}

void markSavedForIDs(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                     const IMItem& message) {
    if (!asksToMark(request, {ids, style, services}, "as saved")) return;
    if (!request.hub.services.anySupportsDatabase(services))
        return history_log.info("Saved receipts are not supported for services: %@", listed(services));
    markAndTell(request, {ids, style, services}, message.guid, Receipt::saved,
                [](IMItem& stored) { stored.expireState = IMItem::savedExpireState; });
}

void markPlayedForIDs(Request& request, const Texts& ids, ChatStyle style, const Texts& services, const IMItem& given) {
    if (!asksToMark(request, {ids, style, services}, "as played")) return;
    std::optional<IMItem> message = given;
    if (request.hub.services.anySupportsDatabase(services))
        message = markAndTell(request, {ids, style, services}, given.guid, Receipt::played, [&](IMItem& stored) {
            stored.flags |= messageFlag::played;
            stored.timePlayed = request.hub.currentServerTime();
            stored.beginExpiringIfDue();
        });
    else
        history_log.info("Played receipts are not supported for services: %@", listed(services));

    // This is the daemon's own step, so it is made for a caller that could not ask for it.
    if (!message || !IMMessageItemShouldAutomaticallySave(*message)) return;
    history_log.info("Automatically marking played messages as saved with IDs: %@  services: %@", listed(ids),
                     listed(services));
    markSavedForIDs(request, ids, style, services, *message);
}

void markPlayedForMessageGUID(Request& request, const std::string& guid) {
    markInEachChat(request, guid, "played", markPlayedForIDs);
}

void markSavedForMessageGUID(Request& request, const std::string& guid) {
    markInEachChat(request, guid, "saved", markSavedForIDs);
}

void markPlayedExpressiveSend(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                              const IMItem& given) {
    if (!asksToMark(request, {ids, style, services}, "as played expressive send") ||
        !request.hub.services.anySupportsDatabase(services))
        return;
    const std::optional<IMItem> message = changeMessage(request, given.guid, [&](IMItem& stored) {
        stored.timeExpressiveSendPlayed = request.hub.currentServerTime();
    });
    if (!message) return;
    history_log.info("Notifying about message: %@", message);
    tellOfUpdatedMessage(request, *message);
}

void markHasHadSuccessfulQuery(Request& request, const Texts& ids, ChatStyle style, const Texts& services) {
    history_log.info("Request from %@ to mark chat as had successful ID query for IDs: %@  services: %@",
                     request.listenerID, listed(ids), listed(services));
    if (!isPaired({ids, style, services}, "chat as had successful ID query")) return;
    if (!request.hub.services.anySupportsDatabase(services))
        return history_log.info("ID queries are not kept for services: %@", listed(services));
    for (IMDChat& chat : orEmpty(request.hub.store.chats.chatsIn({ids, style, services}))) {
        chat.hasHadSuccessfulQuery = true;
        request.hub.chats.save(chat);
    }
}

void requestOneTimeCodeStatus(Request&) {
    oneTimeCode_log.info("Request to get one time codes");
    IMDOneTimeCodeManager::sharedInstance().broadcastCodeStatusToClients();
}

void consumeCode(Request& request, const std::string& guid) {
    oneTimeCode_log.info("Request to consume code with message guid: %@", guid);
    IMDOneTimeCodeManager::sharedInstance().consumeCodeWithGuid(guid);
    markReadForMessageGUID(request, guid);
    recordCall("IMMetricsCollector", "trackEvent:", {"IMMetricsCollectorEventConsumedOTC"});
}

void simulateOneTimeCodeArriving(Request&, const Value& code) {
    oneTimeCode_log.info("Recevied request to simulate a One Time Code. Passing on to listeners.");
    IMDOneTimeCodeManager::sharedInstance().startTrackingCode(code);
}
