#include "platform/chatter/store/ProtectionMerge.h"

#include <algorithm>
#include <set>

#include "platform/chatter/Intake.h"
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
        if (!known) {
            newChats_.insert(chat.guid);
            return to_.chats.storeChat(chat).error();
        }
        if (!chat.accountID.empty()) known->accountID = chat.accountID;
        if (!chat.lastAddressedHandle.empty()) known->lastAddressedHandle = chat.lastAddressedHandle;
        known->isFiltered |= chat.isFiltered && !chat.isGroup();
        return to_.chats.storeChat(*known).error();
    }

    Result<void> moveItem(const IMItem& item) {
        const std::vector<IMDChat> chats = TRY(from_.chats.chatsWithMessage(item.guid));
        if (TRY(to_.messages.wasDeleted(item.guid))) return dropFilesOf(item);
        if (const auto known = TRY(to_.messages.changeItem(item.guid, [&](IMItem& old) { takeProgress(old, item); }))) {
            for (const std::string& transfer : known->fileTransferGUIDs) TRY(moveAttachment(transfer));
            return dropFilesOf(item);
        }
        for (const IMDChat& chat : chats)
            if (!newChats_.contains(chat.guid) && !TRY(applyIn(chat, item))) return {};

        for (const std::string& transfer : item.fileTransferGUIDs) TRY(moveAttachment(transfer));
        const IMItem stored = TRY(to_.messages.storeItem(item));
        for (const IMDChat& chat : chats) TRY(to_.messages.addItem(stored, chat));
        return {};
    }

    Result<bool> applyIn(const IMDChat& seenBySender, const IMItem& item) {
        IMDChat chat = TRY(to_.chats.chatWithGUID(seenBySender.guid)).value();
        const auto isOwn = [&](std::string_view address) { return address == chat.lastAddressedHandle; };
        if (!TRY(applyArrived(item, seenBySender, chat, to_.messages, isOwn))) return false;
        TRY(to_.chats.storeChat(chat));
        return true;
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
    std::set<std::string> newChats_;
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
