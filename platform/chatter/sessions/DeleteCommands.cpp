/*
 * Splits a deletion command for sending, and carries out one that has come in. The store is
 * changed in one transaction, which also collects what went; clients are told only after it has
 * succeeded. GUIDs that are not in the store do no harm, as a command may name what this device
 * never had.
 */
#include "platform/chatter/sessions/DeleteCommands.h"

#include "platform/chatter/Chatterhub.h"

namespace {

constexpr std::size_t guidsInAPieceMax = 2048;

std::vector<std::string> chatsNamedIn(const Dictionary& command, std::string_view key) {
    std::vector<std::string> guids;
    for (const Value& entry : command.get(key, Array())) {
        const Dictionary fields = entry.to<Dictionary>().value_or(Dictionary());
        // An entry that has only "guids" still adds an empty string here; `followDeleteCommand`
        // passes over a GUID that has no chat.
        guids.push_back(fields.get("guid", ""));
        for (std::string& guid : textsIn(fields.at("guids"))) guids.push_back(std::move(guid));
    }
    return guids;
}

}  // namespace

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command) {
    const Array* guids = command.find<Array>("message");
    if (!guids) return {command};
    std::vector<Dictionary> pieces;
    // 5000 GUIDs make pieces of 2048, 2048 and 904; an empty list makes none. A command without
    // "message" goes whole.
    for (std::size_t first = 0; first < guids->size(); first += guidsInAPieceMax) {
        const std::size_t end = std::min(first + guidsInAPieceMax, guids->size());
        pieces.push_back({{"message", Array(guids->data() + first, guids->data() + end)}});
    }
    return pieces;
}

Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command, MessageTime deletedAt) {
    Chatterstore& store = hub.store;
    std::vector<std::string> deleted, cleared;
    std::vector<IMDChat> removed;
    TRY(store.file.write([&]() -> Result<void> {
        const std::vector<std::string> guids = textsIn(command.at("message"));
        deleted = TRY(store.messages.deleteMessageGUIDs(guids));
        // All GUIDs are noted, not just those that were found and deleted.
        TRY(store.messages.noteAsDeleted(guids));  // one of them may still be on its way

        for (const std::string_view key : {"chat-clear", "chat"})
            for (const std::string& guid : chatsNamedIn(command, key)) {
                const std::optional<IMDChat> chat = TRY(store.chats.chatWithGUID(guid));
                if (!chat) continue;
                for (std::string& gone : TRY(store.messages.deleteMessagesIn(chat->conversation(), deletedAt)))
                    deleted.push_back(std::move(gone));
                cleared.push_back(guid);
                // A chat survives "chat" if a message is left: with a deletion at 12:00, one sent
                // at 12:05 keeps it.
                if (key != "chat" || TRY(store.messages.lastMessageOf(*chat))) continue;
                TRY(store.chats.deleteChat(*chat));
                removed.push_back(*chat);
            }
        return {};
    }));

    hub.herald.deleted(deleted, cleared);
    for (const IMDChat& chat : removed) hub.herald.removed(chat);
    return {};
}
