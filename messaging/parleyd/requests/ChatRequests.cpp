#include <algorithm>

#include "messaging/parleyd/requests/StoreSide.h"
#include "platform/values/Text.h"

namespace {

constexpr Log chatRequest_log{"Chat"}, chatLoading_log{"ChatLoading"};

// Logs the request, whose format ends with what is to change, and answers the chat as it is stored afterwards.
std::optional<IMDChat> changeChat(Request& request, const std::string& guid, std::string_view what, const auto& value,
                                  const std::function<void(IMDChat&)>& change) {
    std::optional<IMDChat> chat = request.hub.chats.existingChatWithGUID(guid);
    chatRequest_log.info("Chat Identifier: %@  Chat: %@  Update %{public}s: %@", guid, chat, what, value);
    if (chat) change(*chat);
    return chat && request.hub.chats.save(*chat) ? chat : std::nullopt;
}

void changeProperties(Request& request, const std::string& guid, std::string_view what, const Dictionary& properties) {
    const auto chat =
        changeChat(request, guid, what, properties, [&](IMDChat& changed) { changed.updateProperties(properties); });
    if (chat && !properties.empty()) request.chatListeners().send("chat:propertiesUpdated:", guid, chat->properties);
}

bool asksForAChat(const std::string& identifier) {
    chatLoading_log.info("Request to load chat with identifier %@", identifier);
    if (identifier.empty()) chatLoading_log.info("Invalid chat identifier. Bailing!");
    return !identifier.empty();
}

void logLastMessagesRequest() { chatRequest_log.info("Requesting last messages for all chats"); }

}  // namespace

void removeChat(Request& request, const std::string& guid) {
    const std::optional<IMDChat> chat = request.hub.chats.existingChatWithGUID(guid);
    if (chat && chat->serviceName == smsServiceName) IMFennamoorMessageDeleteLog();
    chatRequest_log.info("Remove guid: %@  chat: %@", guid, chat);
    if (!chat) return chatRequest_log.info("No chat found for GUID: %@", guid);

    chatRequest_log.info("Removing chat from registry: %@", chat);
    if (!request.hub.chats.removeChat(*chat)) return;
    const Dictionary named{{"guid", guid}, {"groupID", chat->groupID}, {"wasReportedAsJunk", chat->wasReportedAsJunk}};
    sendDeleteCommand(request, chat->serviceName, {{"chat", Array{named}}}, guid);
    request.chatListeners().send("leftChat:", guid);
}

void updateDisplayName(Request& request, const std::string& guid, const std::string& name) {
    std::string oldName;
    const auto chat = changeChat(request, guid, "display name", name,
                                 [&](IMDChat& changed) { oldName = std::exchange(changed.displayName, name); });
    if (!chat) return;
    if (IMDServiceSession* session = request.hub.accounts.anySessionForServiceName(chat->serviceName))
        session->updateDisplayName(name, oldName, chat->chatIdentifier, chat->style);
    request.chatListeners().send("chat:displayNameUpdated:", guid, name);
}

void updateIsFiltered(Request& request, const std::string& guid, bool isFiltered) {
    std::optional<IMDChat> chat = request.hub.chats.existingChatWithGUID(guid);
    if (!chat) return chatRequest_log.info("No chat found for GUID: %@", guid);
    chatRequest_log.info("Updating isFiltered to %{public}@ chat from for chat: %@: %@", flagText(isFiltered), guid,
                         chat);
    chat->isFiltered = isFiltered;
    request.hub.chats.save(*chat);
}

void updateChatProperties(Request& request, const std::string& guid, const Dictionary& properties) {
    changeProperties(request, guid, "properties", properties);
}

void silenceChat(Request& request, const std::string& guid, const std::optional<Date>& until) {
    changeProperties(request, guid, "silence date", {{chatPropertyUnmuteTime, until ? until->since1970 : Value()}});
}

void updateLastAddressHandle(Request& request, const std::string& guid, const std::string& handle) {
    if (changeChat(request, guid, "last addressed handle", handle,
                   [&](IMDChat& chat) { chat.lastAddressedHandle = handle; }))
        request.chatListeners().send("chat:lastAddressedHandleUpdated:", guid, handle);
}

void updateLastAddressedSIMID(Request& request, const std::string& guid, const std::string& simID) {
    if (changeChat(request, guid, "last addressed unique ID", simID,
                   [&](IMDChat& chat) { chat.lastAddressedSIMID = simID; }))
        request.chatListeners().send("chat:lastAddressedSIMIDUpdated:", guid, simID);
}

void logRefusedChatLoad(const Request& request, Capabilities) {
    if (asksForAChat(request.call.arguments.front().to<std::string>().value_or("")))
        chatLoading_log.info("No listener found with the kCHBListenerCapOnDemandChatRegistry capability. Bailing!");
}

void loadChatWithChatIdentifier(Request& request, const std::string& identifier) {
    if (!asksForAChat(identifier)) return;
    chatLoading_log.info("Request from listener %@", request.listenerID);
    Array found;
    for (const IMDChat& chat : request.hub.chats.chats()) {
        if (!equalIgnoringCase(chat.chatIdentifier, identifier)) continue;
        if (Dictionary info = request.hub.chats.dictionaryRepresentationIncludingLastMessage(chat); !info.empty())
            found.push_back(std::move(info));
    }
    request.daemon.broadcasterForPaginatedChatRegistryListenersWithMessageContext(request.context)
        .send("chatLoadedWithChatIdentifier:chats:", identifier, found);
}

void loadChatsWithChatID(Request& request, const std::string& chatID) {
    if (!equalIgnoringCase(chatID, "all")) return;
    Array chats = request.hub.chats._allChatInfo();
    std::ranges::reverse(chats);
    chats = newestThatFitAFrame(std::move(chats));
    std::ranges::reverse(chats);
    request.caller().send("loadedChats:", chats);
}

void logRefusedLastMessages(const Request&, Capabilities) {
    logLastMessagesRequest();
    chatRequest_log.info("listenerID is nil. Early returning");
}

void requestLastMessagesForChats(Request& request) {
    logLastMessagesRequest();
    request.chatListeners().send("lastMessageForAllChats:", request.hub.chats.chatIdToLastMessageMapOfOldChats());
}

void requestPendingMessages(Request& request) {
    chatRequest_log.info("Request for pending messages");
    if (!request.daemon.haveAnyListenersWithCap(kCHBListenerCapChats)) return;
    chatRequest_log.info(" => Granted we have a listener with this cap");
    request.daemon.emptyBroadcasterInvocationQueue(IMDaemonProtocol::Deliver::yes, kCHBListenerCapChats,
                                                   request.context);
}

void initiateContactBasedChatMerge(Request& request, bool) {
    chatRequest_log.info("initiateContactBasedChatMerge");
    request.hub.chats.startHandleIDPopulation();
}

void simulateMessageReceive(Request& request, const std::string& content, const std::string& service,
                            const Texts& handles, const std::string& sender) {
    Log{"ChatReceive"}.info(
        "Received request to simulate receiving a message with content %@ service %{public}@ handles %@", content,
        service, join(handles, ", "));
    request.hub.chats.simulateMessageReceive(content, service, handles, sender);
}

void debugUpdateGroupParticipantversion(Request& request, std::uint64_t version, const std::string& identifier) {
    chatRequest_log.info("debugUpdateGroupParticipantversion Request to update participant version of chat %@ to %@",
                         identifier, version);
    std::vector<IMDChat> chats = request.hub.chats.allExistingChatsWithIdentifier(identifier, groupChatStyle);
    if (chats.empty()) chatRequest_log.info("Did not find chat with guid %@ to update version", identifier);
    for (IMDChat& chat : chats) {
        Log{"Group"}.info("Setting participant version of chat %@ to %ld", chat, version);
        chat.updateProperties({{"pv", version}});
        request.hub.chats.save(chat);
    }
}
