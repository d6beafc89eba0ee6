/*
 * Makes attachments out of the parcels of a message and takes them from download to a finished
 * state. unpack() works inside the message's transaction, unpacked() after it. proceed() reads the
 * unfinished downloads from the store and begins some; a file that is already there skips the
 * download and is just inspected. end() frees the place in running_ and calls proceed() again. A
 * transfer that cannot go on now is put into resting_, which proceed() skips until tryAgain()
 * empties it.
 */
#include "platform/chatter/transfers/Downloads.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/transfers/Hauldock.h"
#include "platform/chatter/transfers/TranscodeClient.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Program.h"

namespace {

constexpr std::size_t runningDownloadsMax = 4;

// It lies there twice while it is decrypted.
std::int64_t roomFor(const IMFileTransfer& transfer) { return 2 * transfer.size; }

// What attempts have left that were cut short.
void removeAllBeside(const Path& file) {
    std::error_code problem;
    for (std::filesystem::directory_iterator item(file.parent_path(), problem), end; item != end;
         item.increment(problem))
        if (item->path() != file) remove(item->path(), problem);
}

}  // namespace

Downloads::Downloads(Chatterhub& hub) : hub_(hub), retry_(hub.program.mainQueue, [this] { tryAgain(); }) {}

Result<void> Downloads::unpack(const Parcels& parcels, IMItem& message, std::vector<IMFileTransfer>& made) {
    std::map<std::string, std::string> guidsByURL;  // a stored file that is named twice is one attachment
    for (const Parcel& parcel : parcels) {
        // An empty GUID means that this URL is new. If parcels P1 and P2 name the same URL, P1
        // makes attachment G, P2 finds it, and the pieces of the body for both become G. The
        // message lists G once.
        std::string known = parcel.stored ? guidsByURL[parcel.stored->url] : "";
        if (known.empty()) {
            const IMFileTransfer transfer = TRY(keep(parcel, message.time, made));
            message.fileTransferGUIDs.push_back(known = transfer.guid);
            if (parcel.stored) guidsByURL[parcel.stored->url] = known;
        }
        for (Value& piece : message.body)
            if (piece == Dictionary{{"transfer", parcel.guid}}) piece = Dictionary{{"transfer", known}};
    }
    return {};
}

Result<IMFileTransfer> Downloads::keep(const Parcel& parcel, MessageTime date, std::vector<IMFileTransfer>& made) {
    IMDAttachmentStore& attachments = hub_.store.attachments;
    const Path folder = attachments.folder / hub_.stringGUID();
    // Added before the first step that can fail, so that unpacked() also finds the files of an
    // attempt that has failed halfway.
    IMFileTransfer& transfer = made.emplace_back(parcel.transferIn(folder));
    transfer.guid = hub_.stringGUID();
    transfer.date = date;
    if (!parcel.stored) {
        TRY(makeFolders(folder));
        TRY(replaceFile(transfer.path, parcel.data));
    }
    TRY(attachments.storeAttachment(transfer));
    return transfer;
}

void Downloads::unpacked(const std::vector<IMFileTransfer>& made, const Error& failure) {
    // A rollback takes back the rows but not the files written meanwhile.
    for (const IMFileTransfer& transfer : made) failure ? removeFiles(transfer) : hub_.transfers.announce(transfer);
    if (!made.empty()) proceed();
}

bool Downloads::hasOwnFolder(const IMFileTransfer& transfer) const {
    // True for a file two levels down: in folder A, A/G/photo has a folder of its own, A/photo and
    // A/G/H/photo have not. Without this check removeAllBeside() could delete the files of other
    // attachments.
    return Path(transfer.path).lexically_normal().parent_path().parent_path() ==
           hub_.store.attachments.folder.lexically_normal();
}

void Downloads::removeFiles(const IMFileTransfer& transfer) const {
    if (hasOwnFolder(transfer)) removeAllBeside(transfer.path);
    hub_.store.attachments.removeFiles(transfer);
}

void Downloads::tryAgain() {
    resting_.clear();
    proceed();
}

void Downloads::proceed() {
    if (!hub_.chats.isLoaded() || running_.size() >= runningDownloadsMax) return;
    const auto wanted = hub_.store.attachments.unfinishedDownloads();
    if (!succeeded(wanted)) return retry_.failed();
    std::int64_t room = spaceAboveReserve(hub_.store.attachments.folder).valueOr(INT64_MAX);
    // Running transfers are taken off first, at full size even if part has arrived. With 100 MB
    // above the reserve and 20 MB running, 60 MB remain; a waiting file of 25 MB takes 50 of them,
    // so one of 10 MB, which needs 20, has to wait.
    for (const IMFileTransfer& transfer : *wanted)
        if (running_.contains(transfer.guid)) room -= roomFor(transfer);
    for (const IMFileTransfer& transfer : *wanted)
        if (running_.size() < runningDownloadsMax && !running_.contains(transfer.guid) &&
            !resting_.contains(transfer.guid))
            begin(transfer, room);
}

void Downloads::begin(const IMFileTransfer& transfer, std::int64_t& room) {
    // It came with the message or was downloaded before, so it needs neither network nor room.
    if (std::error_code ignored; std::filesystem::exists(transfer.path, ignored)) return inspect(transfer);
    if (!ether::DeviceInfo::of(hub_.program.device).hasNetwork()) {
        resting_.insert(transfer.guid);  // until the facts change
        return;
    }
    if (roomFor(transfer) > room) {
        chatter_log.notice("Transfer %@ waits for room", transfer.guid);
        resting_.insert(transfer.guid);
        return retry_.failed();
    }
    room -= roomFor(transfer);
    hub_.transfers.began(transfer.guid);
    running_[transfer.guid] = Hauldock::download(
        recordFields::decode<StoredFile>(transfer.properties.get(transferProperty::stored, Dictionary())),
        transfer.path, std::bind_front(&IMDFileTransferCenter::progressed, &hub_.transfers, transfer.guid),
        [this, transfer](const Result<void>& outcome) { downloaded(transfer, outcome.error()); });
}

void Downloads::downloaded(const IMFileTransfer& transfer, const Error& error) {
    if (!error) return inspect(transfer);
    warning_log.warning("Could not download transfer %@: %@", transfer.guid, error);
    removeFiles(transfer);
    // The message is acknowledged, so a file is given up only for what cannot get better.
    Hauldock::mayWorkLater(error) ? rest(transfer.guid) : end(transfer, error);
}

void Downloads::inspect(const IMFileTransfer& transfer) {
    const Path preview = hub_.store.attachments.previewOf(transfer);
    const auto previewed = [this, transfer, preview](const Result<void>& made) {
        end(transfer, made ? Dictionary{{transferProperty::preview, preview.native()}} : Dictionary());
    };
    const auto validated = [this, transfer, preview, previewed](const Result<void>& valid) {
        if (!valid) chatter_log.notice("Transfer %@ was not found valid: %@", transfer.guid, valid.error());
        // An invalid file or a failed preview is still an end with success: the transfer is
        // finished, merely without a preview.
        if (!valid || !SFIsImage(transfer.typeIdentifier)) return end(transfer, Dictionary());
        running_[transfer.guid] = transcodeClient::makePreview(transfer.path, preview, previewed);
    };
    // The subscription of the next step replaces the last under the same GUID, so proceed() sees
    // the transfer as running throughout.
    running_[transfer.guid] = transcodeClient::validate(transfer.path, transfer.typeIdentifier, validated);
}

// The agents cannot be called off, so it is here that a transfer which was stopped or deleted loses its files.
void Downloads::end(const IMFileTransfer& transfer, const Result<Dictionary>& outcome) {
    // Asked again, as transfer is a copy from when it was begun. If the store cannot be read, the
    // files stay until a later attempt decides.
    const auto now = hub_.store.attachments.attachmentWithGUID(transfer.guid);
    const auto wasDeleted = hub_.store.attachments.wasDeleted(transfer.guid);
    if (!succeeded(now) || !succeeded(wasDeleted)) return rest(transfer.guid);
    if (!*now || !(*now)->isUnderWay()) {
        // A row that is only missing may be on its way from another store, and an MMS cannot be fetched again.
        const bool wasStopped = *now && (*now)->state == IMFileTransfer::State::failed;
        if (*wasDeleted || (wasStopped && transfer.properties.contains(transferProperty::stored)))
            removeFiles(transfer);
    } else {
        if (hasOwnFolder(transfer)) removeAllBeside(transfer.path);
        // If the outcome cannot be recorded, the transfer rests; a file that has arrived is later
        // inspected again, not downloaded.
        if (!(outcome ? hub_.transfers.finished(transfer.guid, *outcome)
                      : hub_.transfers.failed(transfer.guid, outcome.error())))
            return rest(transfer.guid);
    }
    running_.erase(transfer.guid);
    retry_.succeeded();
    proceed();
}

void Downloads::rest(const std::string& guid) {
    // Before proceed(), which would otherwise begin the same transfer again at once.
    resting_.insert(guid);
    running_.erase(guid);
    retry_.failed();
    proceed();
}
