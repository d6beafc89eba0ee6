#include "platform/chatter/store/ProtectionMerge.h"

#include <algorithm>
#include <map>

#include "platform/chatter/GroupView.h"
#include "platform/chatter/store/Chatterstore.h"

namespace {

constexpr std::uint64_t movedAtOnceMax = 1000;

// A known one may come from a move that was cut short, and have got further since.
void takeProgress(IMItem& known, const IMItem& again) {
    known.flags |= again.flags & (messageFlag::sent | messageFlag::played);
    if (known.error == SendError::none) known.error = again.error;
    if (known.isSent()) known.error = SendError::none;
    known.expireState = std::max(known.expireState, again.expireState);
    for (const auto time :
         {&IMItem::timeDelivered, &IMItem::timeRead, &IMItem::timePlayed, &IMItem::expiryReferenceTime})
        if (known.*time == 0) known.*time = again.*time;
}

// Copies one store into another, inside a transaction of each.
class RowMove {
public:
    RowMove(Chatterstore& from, Chatterstore& to) : from_(from), to_(to) {}

    Result<void> run() {
        for (const IMDChat& chat : TRY(from_.chats.chats())) TRY(moveChat(chat));
        for (std::int64_t row = 0;;) {
            const std::vector<IMItem> items = TRY(from_.messages.messagesAfterRow(row, movedAtOnceMax));
            if (items.empty()) break;
            for (const IMItem& item : items) TRY(moveItem(item));
            row = items.back().rowID;
        }
        for (const IMFileTransfer& transfer : TRY(from_.attachments.attachmentsUnderWay()))
            if (!TRY(from_.attachments.belongsToMessage(transfer.guid))) TRY(moveAttachment(transfer.guid));

        const auto deleted = TRY(from_.messages.copyMessagesThatNeedToBeDeletedInNimbase(UINT64_MAX));
        TRY(to_.messages.deleteMessageGUIDs(deleted));
        TRY(to_.messages.noteAsDeleted(deleted));
        for (const auto& deferred : TRY(from_.deferred.all())) TRY(to_.deferred.add(deferred.sender, deferred.letter));
        return {};
    }

private:
    // Of a chat that the real store knows, the second file has only a sender's view.
    Result<void> moveChat(const IMDChat& chat) {
        std::optional<IMDChat> known = TRY(to_.chats.chatWithGUID(chat.guid));
        if (!known) return to_.chats.storeChat(chat).error();
        IMDChat& after = known_.emplace(chat.guid, std::pair(*known, *known)).first->second.second;
        learnView(after, chat, {});
        after.isFiltered |= chat.isFiltered && !chat.isGroup();
        return to_.chats.storeChat(after).error();
    }

    Result<void> moveItem(const IMItem& item) {
        const std::vector<IMDChat> chats = TRY(from_.chats.chatsWithMessage(item.guid));
        if (TRY(to_.messages.wasDeleted(item.guid))) return dropFilesOf(item);
        if (const auto known = TRY(to_.messages.changeItem(item.guid, [&](IMItem& old) { takeProgress(old, item); }))) {
            for (const std::string& transfer : known->fileTransferGUIDs) TRY(moveAttachment(transfer));
            return dropFilesOf(item);
        }
        for (const IMDChat& chat : chats)
            if (const auto known = known_.find(chat.guid);
                known != known_.end() && !isForUser(item, known->second.first, known->second.second))
                return dropFilesOf(item);

        for (const std::string& transfer : item.fileTransferGUIDs) TRY(moveAttachment(transfer));
        const IMItem stored = TRY(to_.messages.storeItem(item));
        for (const IMDChat& chat : chats) TRY(to_.messages.addItem(stored, chat));
        return {};
    }

    Result<void> moveAttachment(const std::string& guid) {
        const std::optional<IMFileTransfer> attachment = TRY(from_.attachments.attachmentWithGUID(guid));
        const std::optional<IMFileTransfer> known = TRY(to_.attachments.attachmentWithGUID(guid));
        if (!attachment || (known && !known->isUnderWay())) return {};
        return to_.attachments.storeAttachment(*attachment);
    }

    // Those that came with a second copy. They are deleted in the real store, where a download that still runs looks.
    Result<void> dropFilesOf(const IMItem& copy) {
        for (const std::string& transfer : copy.fileTransferGUIDs) {
            if (TRY(to_.attachments.belongsToMessage(transfer))) continue;
            TRY(moveAttachment(transfer));
            TRY(to_.attachments.deleteAttachmentsWithGUIDs({transfer}));
        }
        return {};
    }

    Chatterstore &from_, &to_;
    std::map<std::string, std::pair<IMDChat, IMDChat>> known_;  // by GUID: before and after the move
};

Result<void> moveRowsAndMark(const Device& device) {
    Chatterstore second(device, StoreFile::unprotectedPathOn(device)), real(device, StoreFile::pathOn(device));
    return second.file.write([&]() -> Result<void> {
        if (TRY(second.file.integer("SELECT moved FROM store"))) return {};
        TRY(real.file.write([&] { return RowMove(second, real).run(); }));
        return second.file.run("UPDATE store SET moved = 1");
    });
}

}  // namespace

bool unprotectedDatabaseExists(const Device& device) {
    std::error_code problem;
    return exists(StoreFile::unprotectedPathOn(device), problem);
}

Result<void> deleteUnprotectedDatabase(const Device& device) {
    const Descriptor nobodyOpens = TRY(StoreFile::lockChoiceOfFile(device));
    if (!unprotectedDatabaseExists(device)) return {};
    TRY(moveRowsAndMark(device));
    return StoreFile::removeUnprotected(device);
}
