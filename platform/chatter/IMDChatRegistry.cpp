#include "platform/chatter/IMDChatRegistry.h"

#include <algorithm>
#include <set>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/crypto/Digest.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

void IMDChatRegistry::loadChatsWithCompletion(std::function<void()> completion) {
    hub_.upkeep.start(lifetime_.guard([this, completion = std::move(completion)] {
        loaded_ = true;
        hub_.unsent.review();
        completion();
        hub_.relaymoor.start();
    }));
}

void IMDChatRegistry::reload() {
    if (!loaded_) return;
    chatter_log.info("Reloading the chats");
    hub_.unsent.review();
    hub_.storeChanged();
    hub_.daemon.postSetupToAllListeners();
}

std::optional<IMDChat> IMDChatRegistry::existingChatWithGUID(const std::string& guid) {
    return orEmpty(hub_.store.chats.chatWithGUID(guid));
}

std::vector<IMDChat> IMDChatRegistry::allExistingChatsWithIdentifier(const std::string& identifier, ChatStyle style) {
    Conversation everywhere{{identifier}, style};
    for (const IMDService& service : hub_.services.services()) everywhere.services.push_back(service.internalName);
    return orEmpty(hub_.store.chats.chatsIn(everywhere));
}

std::vector<IMDChat> IMDChatRegistry::chats() {
    std::vector<IMDChat> all = orEmpty(hub_.store.chats.chats());
    std::erase_if(all, [&](const IMDChat& chat) {
        if (!chat.hasLeft()) return false;
        const auto last = hub_.store.messages.lastMessageOf(chat);
        return last && !*last;
    });
    return all;
}

bool IMDChatRegistry::save(const IMDChat& chat) { return succeeded(hub_.store.chats.storeChat(chat)); }

bool IMDChatRegistry::removeChat(const IMDChat& chat) {
    return succeeded(hub_.store.file.write([&]() -> Result<void> {
        TRY(hub_.store.messages.deleteMessagesIn(chat.conversation()));
        return hub_.store.chats.deleteChat(chat);
    }));
}

Array IMDChatRegistry::representationsOf(const std::vector<IMDChat>& chats, LastMessage lastMessage) {
    Array representations;
    orEmpty(hub_.store.file.read([&]() -> Result<void> {
        auto unread = TRY(hub_.store.chats.unreadCounts());
        const auto failed = TRY(hub_.store.chats.failedCounts());
        for (const IMDChat& chat : chats) {
            Dictionary representation = chat.dictionaryRepresentation();
            representation["unreadCount"] = unread[chat.rowID];
            if (failed.contains(chat.rowID)) representation["failedCount"] = failed.at(chat.rowID);
            if (lastMessage == LastMessage::load)
                if (const auto last = TRY(hub_.store.messages.lastMessageOf(chat)))
                    representation["lastMessage"] = archive(*last);
            representations.push_back(std::move(representation));
        }
        return {};
    }));
    return representations;
}

Array IMDChatRegistry::chatInfo(std::size_t limit, LastMessage lastMessage) {
    std::vector<IMDChat> newest = chats();
    newest.resize(std::min(limit, newest.size()));
    return representationsOf(newest, lastMessage);
}

Array IMDChatRegistry::personCentricGroupedChats(std::size_t limit, LastMessage lastMessage) {
    std::vector<IMDChat> newest;
    std::map<std::pair<bool, std::string>, Array> merged;
    for (IMDChat& chat : chats()) {
        Array& guids = merged[{chat.isGroup(), chat.chatIdentifier}];
        guids.push_back(chat.guid);
        if (guids.size() == 1 && newest.size() < limit) newest.push_back(std::move(chat));
    }
    Array representations = representationsOf(newest, lastMessage);
    for (std::size_t place = 0; place < representations.size(); ++place)
        (*representations[place].as<Dictionary>())["mergedChats"] =
            merged[{newest[place].isGroup(), newest[place].chatIdentifier}];
    return representations;
}

Dictionary IMDChatRegistry::dictionaryRepresentationIncludingLastMessage(const IMDChat& chat) {
    const Array one = representationsOf({chat}, LastMessage::load);
    return one.empty() ? Dictionary() : *one.front().as<Dictionary>();
}

Dictionary IMDChatRegistry::chatIdToLastMessageMapOfOldChats() {
    Array pairs;
    for (const IMDChat& chat : chats())
        if (const auto last = orEmpty(hub_.store.messages.lastMessageOf(chat)))
            pairs.push_back(Array{chat.guid, archive(*last)});
    std::ranges::reverse(pairs);

    std::vector<Entry> entries;
    for (const Value& pair : newestThatFitAFrame(std::move(pairs)))
        entries.emplace_back(*pair.as<Array>()->front().as<std::string>(), pair.as<Array>()->back());
    return Dictionary(std::move(entries));
}

void IMDChatRegistry::updateStateForChat(const IMDChat& chat) {
    hub_.herald.listeners().send("chat:updated:", chat.guid, dictionaryRepresentationIncludingLastMessage(chat));
}

void IMDChatRegistry::startHandleIDPopulation() { orEmpty(hub_.store.chats.populatePersons()); }

void IMDChatRegistry::simulateMessageReceive(const std::string& content, const std::string& serviceName,
                                             const std::vector<std::string>& handles, const std::string& sender) {
    const std::string from = plainHandle(sender.empty() && !handles.empty() ? handles.front() : sender);
    std::set<std::string> members{from};
    if (handles.size() > 1)
        for (const std::string& handle : handles) members.insert(plainHandle(handle));
    if (!hub_.services.anySupportsDatabase({serviceName}) || members.contains("") ||
        members.size() >= groupMembersMax || content.size() > messageTextSizeMax)
        return warning_log.warning("Cannot simulate a message from %@ on %@", sender, serviceName);

    const IMDServiceSession* session = hub_.accounts.anySessionForServiceName(serviceName);
    IMDChat chat{.chatIdentifier = from,
                 .serviceName = serviceName,
                 .accountID = session ? session->account.accountID : "",
                 .participants = {members.begin(), members.end()}};
    if (members.size() > 1) {
        chat.style = groupChatStyle;
        chat.groupID = toHex(sha256(join(chat.participants, "\n"))).substr(0, 32);
        chat.chatIdentifier = "chat" + chat.groupID;
    }
    chat.guid = IMCopyGUIDForChat(chat.chatIdentifier, serviceName, chat.style);
    (void)hub_.intake.simulate({.guid = hub_.stringGUID(),
                                .service = serviceName,
                                .accountID = chat.accountID,
                                .handle = from,
                                .text = content,
                                .flags = messageFlag::finished},
                               chat);
}
