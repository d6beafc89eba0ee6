#include "platform/chatter/sessions/DeleteCommands.h"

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

std::vector<std::string> chatsNamedIn(const Dictionary& command, std::string_view key) {
    std::vector<std::string> guids;
    for (const Value& entry : command.get(key, Array())) {
        const Dictionary fields = entry.to<Dictionary>().value_or(Dictionary());
        guids.push_back(fields.get("guid", ""));
        for (std::string& guid : textsIn(fields.at("guids"))) guids.push_back(std::move(guid));
    }
    return guids;
}

}  // namespace

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command, IMDMessageStore& store) {
    std::vector<Dictionary> pieces;
    Array guids, senders;
    for (const std::string& guid : textsIn(command.at("message"))) {
        guids.push_back(guid);
        senders.push_back(store.senderOfDeleted(guid).valueOr(""));
        if (guids.size() < guidsInAPieceMax) continue;
        pieces.push_back({{"message", std::exchange(guids, {})}, {"senders", std::exchange(senders, {})}});
    }
    Dictionary last = command;
    last["message"] = std::move(guids);
    last["senders"] = std::move(senders);
    pieces.push_back(std::move(last));
    return pieces;
}

Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command) {
    Chatterstore& store = hub.store;
    std::vector<std::string> deleted, cleared;
    std::vector<IMDChat> removed;
    TRY(store.file.write([&]() -> Result<void> {
        deleted = TRY(store.messages.follow(messagesNamedIn(command)));
        for (const std::string_view key : {"chat-clear", "chat"})
            for (const std::string& guid : chatsNamedIn(command, key)) {
                const std::optional<IMDChat> chat = TRY(store.chats.chatWithGUID(guid));
                if (!chat || TRY(store.messages.lastMessageOf(*chat))) continue;
                cleared.push_back(guid);
                if (key != "chat") continue;
                TRY(store.chats.deleteChat(*chat));
                removed.push_back(*chat);
            }
        return {};
    }));

    hub.herald.deleted(deleted, cleared);
    for (const IMDChat& chat : removed) hub.herald.removed(chat);
    return {};
}
