#include <algorithm>
#include <set>

#include "messaging/parleyd/requests/StoreSide.h"
#include "messaging/parleyd/standins/RecordedCalls.h"

namespace {

constexpr const char* noDatabaseLine = " Service does not support a database, empty results being returned";

using HistoryItems = std::vector<IMItem>;

bool keepsHistory(const Request& request, const Conversation& conversation, const char* elseLog = noDatabaseLine) {
    const bool keeps = request.hub.services.anySupportsDatabase(conversation.services);
    if (!keeps) history_log.info(elseLog);
    return keeps;
}

// No result where the store has failed: an empty list would say that there is nothing.
Value resultOf(const Result<HistoryItems>& items) {
    if (!succeeded(items)) return {};
    return newestThatFitAFrame(CHBCreateSerializedIMMessageItemsfromArray(*items));
}

void logResultingMessages(const char* format, const Result<HistoryItems>& items) {
    if (items) history_log.info(format, items->size(), listed(guidsOf(*items)));
}

// A full page that is mostly reactions and stickers is fetched once more, twice as long; `limit` then says so.
Result<HistoryItems> historyPage(IMDMessageStore& store, const Conversation& conversation,
                                 const std::string& beforeGUID, std::uint64_t& limit) {
    HistoryItems items = TRY(store.messagesIn(conversation, beforeGUID, limit));
    const std::uint64_t topLevel = items.size() - std::ranges::count_if(items, &IMItem::isAssociatedMessageItem);
    if (items.size() != limit || topLevel >= limit / 2) return items;
    history_log.info("   Requeried for %ld messages since we only loaded %ld of %ld top level messages", 2 * limit,
                     topLevel, limit);
    limit *= 2;
    return store.messagesIn(conversation, beforeGUID, limit);
}

std::string parentGUIDOf(const IMItem& item) {
    constexpr std::string_view mark = "part:";
    std::string guid = IMAssociatedMessageDecodeGUID(item.associatedMessageGUID);
    for (std::size_t place = 0; (place = guid.find(mark, place)) != guid.npos;) guid.erase(place, mark.size());
    return guid;
}

// A reaction or a sticker makes no sense without the message that it is on.
void _populateParentMessagesIfNeeded(IMDMessageStore& store, HistoryItems& items) {
    const Texts guids = guidsOf(items);
    history_log.info("allUnreadGUIDs %@", listed(guids));
    HistoryItems acknowledgments;
    std::ranges::copy_if(items, std::back_inserter(acknowledgments),
                         [](const IMItem& item) { return item.isSticker() || item.isMessageAcknowledgment(); });
    history_log.info("Resulting ack or ack sticker guids %@", listed(guidsOf(acknowledgments)));

    const std::set<std::string> present(guids.begin(), guids.end());
    Texts parents;
    for (const IMItem& item : acknowledgments) {
        const std::string parent = parentGUIDOf(item);
        if (parent.empty()) {
            warning_log.warning("History [item associatedMessageGUID] is nil %@ ", item.guid);
        } else if (present.contains(parent)) {
            history_log.info("associateMessageGUID %@ for message guid %@ is already in unread list. Not adding again",
                             parent, item.guid);
        } else if (!std::ranges::count(parents, parent)) {
            history_log.info("Adding associateMessageGUID %@", parent);
            parents.push_back(parent);
        }
    }
    history_log.info("Parent GUID set %@", listed(parents));
    for (const std::string& parent : parents)
        if (auto message = orEmpty(store.messageWithGUID(parent))) items.insert(items.begin(), std::move(*message));
}

void tellDeletion(const Request& request, const Texts& guids, const std::optional<Texts>& chatGUIDs,
                  const Echo& queryID) {
    request.chatListeners().send(
        "historicalMessageGUIDsDeleted:chatGUIDs:queryID:", newestThatFitAFrame(toArray(guids)), chatGUIDs, queryID);
}

void sendClearCommands(Request& request, const Texts& chatGUIDs, const IMDChat& named) {
    Array onQuillet, onSMS;
    for (const std::string& guid : chatGUIDs)
        (guid.starts_with(smsServiceName + std::string("/")) ? onSMS : onQuillet).push_back(guid);
    for (const auto& [service, guids] : {std::pair(quilletServiceName, onQuillet), std::pair(smsServiceName, onSMS)})
        if (!guids.empty())
            sendDeleteCommand(request, service,
                              {{"chat-clear", Array{Dictionary{{"guids", guids}, {"groupID", named.groupID}}}}},
                              named.guid);
}

}  // namespace

void loadMessageWithGUID(Request& request, const std::string& guid, const Echo& queryID) {
    history_log.info("Request from %{public}@ to load message with guid: %@", request.listenerID, guid);
    const std::optional<IMItem> message = orEmpty(request.hub.store.messages.messageWithGUID(guid));
    history_log.info("   Resulting message: %@", message);
    const std::optional<IMDChat> chat = orEmpty(request.hub.store.messages.chatForMessageGUID(guid));
    history_log.info("      Resulting chat: %@", chat);
    request.caller().send("messageQuery:finishedWithResult:chatGUIDs:", queryID, message,
                          chat ? Texts{chat->guid} : Texts());
}

void loadHistory(Request& request, const Texts& ids, ChatStyle style, const Texts& services, std::uint64_t limit,
                 const std::string& beforeGUID, const std::string& afterGUID, const Echo& chatID, const Echo& queryID) {
    history_log.info(
        "Request from %{public}@ to load messages with chat ID: %@  service: %{public}@  limit: %d  beforeGUID: %@ "
        "afterGUID: %@",
        request.listenerID, listed(ids), listed(services), limit, beforeGUID, afterGUID);
    const Conversation conversation{ids, style, services};
    Value result;
    if (conversation.empty()) {
        history_log.info("Request to load history with empty IDs and Services");
    } else if (keepsHistory(request, conversation)) {
        const Result<HistoryItems> items = historyPage(request.hub.store.messages, conversation, beforeGUID, limit);
        logResultingMessages("   Resulting messages (%d): %@", items);
        recordCall("IMDMessageStore", "loadConsumedSessionPayloadsForItems:");
        result = resultOf(items);
    }
    request.caller().send("historyQuery:chatID:services:finishedWithResult:limit:", queryID, chatID, services, result,
                          limit);
}

void loadPagedHistory(Request& request, const std::string& guid, const Texts& ids, ChatStyle, const Texts& services,
                      std::uint64_t before, std::uint64_t after, const Echo& chatID, const Echo& queryID) {
    history_log.info(
        "Request from %{public}@ to load paged history with chat ID: %@  for messageGUID: %@ service: %{public}@  "
        "numberOfMessagesBefore: %d numberOfMessagesAfter: %d",
        request.listenerID, listed(ids), guid, listed(services), before, after);
    Conversation conversation{ids, oneToOneChatStyle, services};
    if (conversation.empty()) return;
    Value result;
    if (keepsHistory(request, conversation,
                     "Service does not support a database, empty results being returned for paged history loading")) {
        IMDMessageStore& store = request.hub.store.messages;
        if (const auto chat = orEmpty(store.chatForMessageGUID(guid))) conversation.style = chat->style;
        result = resultOf(store.messagesBeforeAndAfterGUID(guid, conversation, before, after));
        recordCall("IMDMessageStore", "loadConsumedSessionPayloadsForItems:");
        history_log.info("Paged history serializedResults count: %lu",
                         result.isNull() ? 0 : result.as<Array>()->size());
    }
    request.caller().send(
        "pagedHistoryQuery:chatID:services:numberOfMessagesBefore:numberOfMessagesAfter:finishedWithResult:", queryID,
        chatID, services, before, after, result);
}

void loadUnread(Request& request, const Texts& ids, ChatStyle style, const Texts& services, std::uint64_t limit,
                const std::string& fallbackGUID, const Echo& chatID, const Echo& queryID) {
    history_log.info(
        "Request from %{public}@ to load latest unread messages with chat ID: %@  services: %{public}@  limit: %d",
        request.listenerID, listed(ids), listed(services), limit);
    const Conversation conversation{ids, style, services};
    if (conversation.empty()) return;
    Value result;
    if (keepsHistory(request, conversation)) {
        Result<HistoryItems> items = request.hub.store.messages.unreadMessagesIn(conversation, limit, fallbackGUID);
        logResultingMessages("  Unread query Resulting messages (%d): %@", items);
        if (items) _populateParentMessagesIfNeeded(request.hub.store.messages, *items);
        logResultingMessages("   Resulting messages (%d): %@", items);
        result = resultOf(items);
    }
    request.caller().send("historyQuery:chatID:services:finishedWithResult:limit:", queryID, chatID, services, result,
                          limit);
}

void loadFrequentReplies(Request& request, const Texts& ids, ChatStyle, const Texts& services, std::uint64_t limit,
                         const Echo& chatID, const Echo& queryID) {
    constexpr Log replies_log{"FrequentReplies"};
    replies_log.info(
        "Request from %{public}@ to find frequent replies with chat ID: %@  service: %{public}@  limit: %d",
        request.listenerID, listed(ids), listed(services), limit);
    Conversation conversation{ids, oneToOneChatStyle, services};
    if (conversation.empty()) return;
    Value result;
    if (keepsHistory(request, conversation)) {
        if (orEmpty(request.hub.store.chats.chatsIn(conversation)).empty()) conversation.style = groupChatStyle;
        if (const Result<Texts> replies = request.hub.store.messages.frequentRepliesIn(conversation, limit);
            succeeded(replies)) {
            replies_log.info("   Resulting frequent replies (%d): %@", replies->size(), listed(*replies));
            result = newestThatFitAFrame(toArray(*replies));
        }
    }
    request.caller().send("frequentRepliesQuery:chatID:services:finishedWithResult:limit:", queryID, chatID, services,
                          result, limit);
}

void loadAttachments(Request& request, const Texts& ids, ChatStyle style, const Texts& services, const Echo& chatID,
                     const Echo& queryID) {
    history_log.info("Request from %{public}@ to load media attachment filenames with chat ID: %@  service: %{public}@",
                     request.listenerID, listed(ids), listed(services));
    const Conversation conversation{ids, style, services};
    Value result;
    if (conversation.empty()) {
        history_log.info(" No IDs: %@ or serviceNames: %{public}@, empty results being returned", listed(ids),
                         listed(services));
    } else if (keepsHistory(request, conversation)) {
        if (auto attachments = request.hub.store.attachments.attachmentsIn(conversation); succeeded(attachments)) {
            history_log.info("   Resulting attachments (%d)", attachments->size());
            for (IMFileTransfer& attachment : *attachments) request.hub.transfers.addProgress(attachment);
            result = newestThatFitAFrame(std::move(*recordFields::detail::toValue(*attachments).as<Array>()));
        }
    }
    request.caller().send("attachmentQuery:chatID:services:finishedWithResult:", queryID, chatID, services, result);
}

void deleteMessagesWithGUIDs(Request& request, const Texts& guids, const Echo& queryID) {
    history_log.info("Request from %{public}@ to delete messages with guids: %@", request.listenerID, listed(guids));
    if (guids.empty()) return;
    IMDMessageStore& store = request.hub.store.messages;
    const auto known = store.chatForMessageGUID(guids.front());
    if (!succeeded(known)) return;  // without it the user's other devices would keep them
    const IMDChat chat = known->value_or(IMDChat());
    if (chat.serviceName == smsServiceName) IMFennamoorMessageDeleteLog();
    const Texts deleted = orEmpty(store.deleteMessageGUIDs(guids));
    history_log.info("   deleted messages: %@", listed(deleted));
    if (deleted.empty()) return;
    sendDeleteCommand(request, chat.serviceName, {{"message", toArray(guids)}}, chat.guid);
    tellDeletion(request, deleted, std::nullopt, queryID);
}

void clearHistory(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                  const std::string& beforeGUID, const std::string& afterGUID, const std::string& chatID,
                  const Echo& queryID) {
    history_log.info("Request from %{public}@ to delete messages with destination IDs: %@  service: %{public}@",
                     request.listenerID, listed(ids), listed(services));
    const Conversation conversation{ids, style, services};
    if (conversation.empty()) return;
    const auto tellNothingDeleted = [&] {
        request.chatListeners().send("historicalMessageGUIDsDeleted:chatGUIDs:queryID:", Value(), Value(), queryID);
    };
    if (!beforeGUID.empty() || !afterGUID.empty()) {
        warning_log.warning("Refusing to clear a history before or after a GUID: only the whole can be cleared");
        return tellNothingDeleted();
    }

    for (const std::string& service : services) {
        if (service == smsServiceName) IMFennamoorMessageDeleteLog();
        if (request.hub.services.anySupportsDatabase({service})) break;
    }
    if (!keepsHistory(request, conversation)) return tellNothingDeleted();

    const auto named = request.hub.store.chats.chatWithGUID(chatID);
    if (!succeeded(named)) return tellNothingDeleted();  // without it the user's other devices would keep them
    const Texts deleted = orEmpty(request.hub.store.messages.deleteMessagesIn(conversation));
    history_log.info("   deleted messages: %@", listed(deleted));
    if (deleted.empty()) return;
    const Texts chatGUIDs = conversation.chatGUIDs();
    if (*named) sendClearCommands(request, chatGUIDs, **named);
    tellDeletion(request, deleted, chatGUIDs, queryID);
}

void cleanupAttachments(Request& request) {
    Log{"Attachments"}.info("Request from %{public}@ to clean up attachments", request.listenerID);
    orEmpty(request.hub.store.attachments.cleanseAttachments());
}
