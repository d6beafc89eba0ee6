/*
 * Stores the records of attachments and looks after the files that belong to them. Queries go
 * through attachmentsWhere(), which turns rows into IMFileTransfer by the shared column list, and
 * changes run inside the file's write. Deleting takes the row out, notes the GUID in `deleted`,
 * and leaves the removal of the picture and its preview to afterDeletion, on the `removals` queue
 * if there is one.
 */
#include "platform/chatter/store/IMDAttachmentStore.h"

#include <algorithm>

#include "platform/chatter/store/Columns.h"
#include "platform/chatter/store/Schema.h"
#include "platform/chatter/store/StoreFile.h"
#include "platform/chatterbase/Folders.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Queue.h"

namespace {

constexpr auto listAttachmentColumns = [](auto& attachment, auto field) { IMFileTransfer::fields(attachment, field); };
using AttachmentColumns = Columns<IMFileTransfer, listAttachmentColumns>;

// With the folder that was made for it, if that is empty then.
void removeFileInside(const Path& folder, const Path& file) {
    // Compares the paths as text, without asking the disk. "Attachments/a/picture" gives
    // "a/picture", while "Attachments/../../../facts" begins with ".." and is left alone, so a
    // path in a row can't reach files elsewhere. An empty path against an absolute folder gives an
    // empty result.
    const Path relative = file.lexically_normal().lexically_relative(folder.lexically_normal());
    if (relative.empty() || relative == "." || *relative.begin() == "..") return;
    std::error_code ignored;
    remove(folder / relative, ignored);
    // remove() does not take a folder that still has something in it, so other files there keep
    // it. A file that lies directly in `folder` has no parent here, and so `folder` itself stays.
    if (relative.has_parent_path()) remove(folder / relative.parent_path(), ignored);
}

}  // namespace

IMDAttachmentStore::IMDAttachmentStore(StoreFile& file, const Device& device)
    : folder(smsFolder(device) / "Attachments"), previews_(messagesCacheFolder(device) / "Previews"), file_(file) {}

// Named after the folder the file lies in, not after the file: "a/picture" has the preview
// "a.jpeg". Two files in one folder would share it.
Path IMDAttachmentStore::previewOf(const IMFileTransfer& attachment) const {
    return previews_ / Path(attachment.path).parent_path().filename().concat(".jpeg");
}

void IMDAttachmentStore::removeFiles(const IMFileTransfer& attachment) const {
    removeFileInside(folder, attachment.path);
    removeFileInside(previews_, previewOf(attachment));
}

// The condition becomes part of the statement, so it must be SQL written here, with `a` for the
// table; values from outside go into the arguments. It may end in ORDER BY, and without that the
// order is open.
Result<IMDAttachmentStore::Attachments> IMDAttachmentStore::attachmentsWhere(const std::string& condition,
                                                                             const Array& arguments) {
    static const std::string select = "SELECT " + AttachmentColumns::names("a.") + " FROM attachment a WHERE ";
    Attachments found;
    TRY(file_.eachRow(select + condition, arguments,
                      [&](const sql::Statement& row) { found.push_back(AttachmentColumns::read(row, 0)); }));
    return found;
}

Result<std::optional<IMFileTransfer>> IMDAttachmentStore::attachmentWithGUID(const std::string& guid) {
    Attachments found = TRY(attachmentsWhere("a.GUID = ?", {guid}));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

Result<IMDAttachmentStore::Attachments> IMDAttachmentStore::attachmentsIn(const Conversation& conversation) {
    Attachments found;
    // IN gives an attachment once for a chat even if several of its messages have it. The sort is
    // stable, so those of the same date stay in the order of the chats and, within one, of their
    // rows.
    for (const std::string& chat : conversation.chatGUIDs())
        for (IMFileTransfer& attachment : TRY(attachmentsWhere(
                 "a.rowID IN (SELECT l.attachment FROM chat c JOIN chatMessage j ON j.chat = c.rowID "
                 "JOIN messageAttachment l ON l.message = j.message WHERE c.GUID = ?) ORDER BY a.rowID",
                 {chat})))
            found.push_back(std::move(attachment));
    std::ranges::stable_sort(found, {}, &IMFileTransfer::date);
    return found;
}

Result<IMDAttachmentStore::Attachments> IMDAttachmentStore::attachmentsUnderWay() {
    return attachmentsWhere("state < 3 ORDER BY a.rowID");
}

Result<IMDAttachmentStore::Attachments> IMDAttachmentStore::unfinishedDownloads() {
    // Ranks the files within each sender and takes all first ones, then all second ones, so one
    // sender's long list can't hold up the rest. Files that no message has yet share one rank
    // list, as their sender is NULL.
    return attachmentsWhere(
        "state < 3 AND NOT isOutgoing ORDER BY ROW_NUMBER() OVER (PARTITION BY (SELECT m.handle FROM "
        "messageAttachment l JOIN message m ON m.rowID = l.message WHERE l.attachment = a.rowID) ORDER BY a.rowID), "
        "a.rowID");
}

Result<IMDAttachmentStore::Attachments> IMDAttachmentStore::abandonedUploads(MessageTime unclaimedSince) {
    // Left open at its end so that a further condition on the message can be added below.
    static const std::string itsMessages =
        "SELECT 1 FROM messageAttachment l JOIN message m ON m.rowID = l.message WHERE l.attachment = a.rowID";
    // With unclaimedSince at 100, an upload without a message counts as abandoned if its date is
    // 50 but not if it is 150, as its message may still come. One that has a message counts
    // whatever its date, unless one of its messages is still unsent.
    return attachmentsWhere("state < 3 AND isOutgoing AND (date < ? OR EXISTS (" + itsMessages + ")) AND NOT EXISTS (" +
                                itsMessages + " AND " + schema::unsent + ")",
                            {unclaimedSince});
}

Result<bool> IMDAttachmentStore::wasDeleted(const std::string& guid) {
    return TRY(file_.integer("SELECT 1 FROM deleted WHERE GUID = ? AND kind = ?",
                             {guid, static_cast<int>(schema::Deleted::attachment)})) != 0;
}

Result<bool> IMDAttachmentStore::belongsToMessage(const std::string& guid) {
    return TRY(file_.integer(
               "SELECT 1 FROM attachment a JOIN messageAttachment l ON l.attachment = a.rowID WHERE a.GUID = ?",
               {guid})) != 0;
}

Result<void> IMDAttachmentStore::storeAttachment(const IMFileTransfer& attachment) {
    static const std::string upsert = AttachmentColumns::upsert("attachment");
    // Checked before the write begins, so a value that is too large leaves the store untouched.
    // The upsert keeps the row of a known GUID, and with it the rowID that messageAttachment
    // refers to.
    const Array values = TRY(AttachmentColumns::values(attachment));
    return file_.write([&] { return file_.run(upsert, values); });
}

Result<void> IMDAttachmentStore::deleteAttachmentsWithGUIDs(const std::vector<std::string>& guids) {
    return file_.write([&]() -> Result<void> {
        for (const std::string& guid : guids) {
            const auto attachment = TRY(attachmentWithGUID(guid));
            // Unknown GUIDs are passed over and leave no note in `deleted`.
            if (!attachment) continue;
            TRY(file_.run("DELETE FROM attachment WHERE GUID = ?", {guid}));
            TRY(file_.run("INSERT OR IGNORE INTO deleted (GUID, kind) VALUES (?, ?)",
                          {guid, static_cast<int>(schema::Deleted::attachment)}));
            // The record is copied because its row no longer exists when the files are removed.
            // `this` is not kept alive by the queued work, so the store must outlive it.
            file_.afterDeletion([this, gone = *attachment] {
                if (!removals) return removeFiles(gone);
                removals->async([this, gone] { removals->engine.blocking([&] { removeFiles(gone); }); });
            });
        }
        return {};
    });
}

Result<void> IMDAttachmentStore::cleanseAttachments() {
    return file_.write([&]() -> Result<void> {
        // Search and deletion share one write, inside which deleteAttachmentsWithGUIDs() begins
        // its own, so writes must be able to nest. Those with a state below 3 are spared even
        // without a message.
        return deleteAttachmentsWithGUIDs(
            TRY(file_.texts("SELECT GUID FROM attachment WHERE state >= 3 AND rowID NOT IN (SELECT attachment FROM "
                            "messageAttachment)")));
    });
}
