#include "platform/chatter/sessions/DeleteCommands.h"

#include <algorithm>

#include "platform/chatter/Chatterhub.h"

namespace {

constexpr std::size_t guidsInAPieceMax = 1024;

std::vector<IMDMessageStore::Deletion> messagesNamedIn(const Dictionary& command) {
    std::vector<IMDMessageStore::Deletion> deletions;
    const std::vector<std::string> senders = textsIn(command.at("senders"));
    for (std::string& guid : textsIn(command.at("message"))) {
        const std::size_t place = deletions.size();
        deletions.push_back({std::move(guid), place < senders.size() ? senders[place] : "*"});
    }
    return deletions;
}

Result<std::vector<IMDChat>> chatsNamedIn(const Dictionary& command, std::string_view key, IMDChatStore& store) {
    std::vector<IMDChat> chats;
    const std::vector<std::string> members = textsIn(command.at("members"));
    for (const Value& entry : command.get(key, Array())) {
        const Dictionary fields = entry.to<Dictionary>().value_or(Dictionary());
        std::vector<std::string> guids = textsIn(fields.at("guids"));
        guids.push_back(fields.get("guid", ""));
        for (const std::string& guid : guids)
            if (std::optional<IMDChat> chat = TRY(store.chatWithGUID(guid));
                chat && (!chat->isGroup() || std::ranges::is_permutation(members, chat->participants)))
                chats.push_back(std::move(*chat));
    }
    return chats;
}

}  // namespace

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command) {
    if (!command.contains("message")) return {command};
    const Array guids = command.get("message", Array()), senders = command.get("senders", Array());
    std::vector<Dictionary> pieces;
    for (std::size_t first = 0; first < guids.size(); first += guidsInAPieceMax) {
        const auto piece = [&](const Array& all) {
            return Array(all.data() + std::min(first, all.size()),
                         all.data() + std::min(first + guidsInAPieceMax, all.size()));
        };
        pieces.push_back({{"message", piece(guids)}, {"senders", piece(senders)}});
    }
    return pieces;
}

Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command, MessageTime deletedAt) {
    Chatterstore& store = hub.store;
    std::vector<std::string> deleted, cleared;
    std::vector<IMDChat> removed;
    TRY(store.file.write([&]() -> Result<void> {
        deleted = TRY(store.messages.follow(messagesNamedIn(command)));
        for (const std::string_view key : {"chat-clear", "chat"})
            for (const IMDChat& chat : TRY(chatsNamedIn(command, key, store.chats))) {
                for (std::string& gone : TRY(store.messages.deleteMessagesIn(chat.conversation(), deletedAt)))
                    deleted.push_back(std::move(gone));
                cleared.push_back(chat.guid);
                if (key != "chat" || TRY(store.messages.lastMessageOf(chat))) continue;
                TRY(store.chats.deleteChat(chat));
                removed.push_back(chat);
            }
        return {};
    }));

    hub.herald.deleted(deleted, cleared);
    for (const IMDChat& chat : removed) hub.herald.removed(chat);
    return {};
}
