#include "platform/chatter/IMDFileTransferCenter.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/filetypes/Types.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

using TransferState = IMFileTransfer::State;

constexpr MessageTime unclaimedTimeMax = 86'400'000'000'000;  // a day

// Of a transfer's keys, those that are the client's to say.
constexpr auto describedFields = [](auto& transfer, auto field) {
    field("typeIdentifier", transfer.typeIdentifier);
    field("mimeType", transfer.mimeType);
    field("isSticker", transfer.isSticker);
    field("hideAttachment", transfer.hideAttachment);
};

void describe(IMFileTransfer& transfer, const Dictionary& properties) {
    recordFields::decodeInto(transfer, properties, describedFields);
    transfer.properties.merge(properties.get("properties", Dictionary()));
}

Result<std::int64_t> copyRegularFile(const Path& from, const Path& to) {
    std::error_code problem;
    if (!is_regular_file(from, problem)) return errnoError(problem ? problem.value() : EINVAL, from.native());
    TRY(makeFolders(to.parent_path()));
    if (copy_file(from, to, problem)) permissions(to, static_cast<std::filesystem::perms>(ownerOnlyFile), problem);
    const auto size = problem ? 0 : file_size(to, problem);
    if (problem) return errnoError(problem.value(), from.native());
    // Else a restart may leave the row with a shorter file, and that would be sent.
    if (fdatasync(TRY(openFile(to, O_RDONLY)).get())) return errnoError(errno, to.native());
    TRY(syncFolder(to.parent_path()));
    return static_cast<std::int64_t>(size);
}

}  // namespace

std::string IMDFileTransferCenter::contextStamp() { return orEmpty(hub_.store.file.modificationStamp()); }

Array IMDFileTransferCenter::allFileTransfers() {
    Array transfers;
    for (const IMFileTransfer& transfer : orEmpty(hub_.store.attachments.attachmentsUnderWay()))
        transfers.push_back(recordFields::encode(transfer));
    return transfers;
}

std::optional<IMFileTransfer> IMDFileTransferCenter::transferForGUID(const std::string& guid) {
    return orEmpty(hub_.store.attachments.attachmentWithGUID(guid));
}

Broadcaster IMDFileTransferCenter::listeners() const {
    return hub_.daemon.broadcasterForListenersWithCapabilities(kCHBListenerCapFileTransfers);
}

bool IMDFileTransferCenter::change(const std::string& guid, const std::function<void(IMFileTransfer&)>& change) {
    std::optional<IMFileTransfer> transfer = transferForGUID(guid);
    if (!transfer) {
        warning_log.warning("There is no transfer %@", guid);
        return false;
    }
    change(*transfer);
    if (!transfer->isUnderWay()) transferredBytes_.erase(guid);
    if (!succeeded(hub_.store.attachments.storeAttachment(*transfer))) return false;
    listeners().send("fileTransfer:updatedWithProperties:", guid, *transfer);
    return true;
}

void IMDFileTransferCenter::announce(const IMFileTransfer& transfer) const {
    listeners().send("fileTransfer:createdWithProperties:", transfer.guid, transfer);
}

void IMDFileTransferCenter::began(const std::string& guid) {
    change(guid, [](IMFileTransfer& transfer) {
        transfer.state = TransferState::transferring;
        transfer.properties.erase(transferProperty::failure);
    });
}

void IMDFileTransferCenter::progressed(const std::string& guid, const ferrywright::Progress& progress) {
    transferredBytes_[guid] = progress.transferredBytes;
    listeners().send("fileTransfer:updatedWithCurrentBytes:totalBytes:averageTransferRate:", guid,
                     progress.transferredBytes, progress.totalBytes, progress.transferSpeed);
}

bool IMDFileTransferCenter::finished(const std::string& guid, const Dictionary& properties) {
    return change(guid, [&](IMFileTransfer& transfer) {
        transfer.state = TransferState::finished;
        transfer.properties.erase(transferProperty::failure);
        transfer.properties.merge(properties);
    });
}

bool IMDFileTransferCenter::failed(const std::string& guid, const Error& why) {
    return change(guid, [&](IMFileTransfer& transfer) {
        transfer.state = TransferState::failed;
        transfer.properties[transferProperty::failure] = why.text.empty() ? why.description() : why.text;
    });
}

Subscription IMDFileTransferCenter::whenStopped(const std::string& guid, Task handler) {
    const auto place = stopHandlers_.emplace(stopHandlers_.end(), guid, std::move(handler));
    return Subscription(lifetime_.guard([this, place] { stopHandlers_.erase(place); }));
}

Result<void> IMDFileTransferCenter::failAbandoned() {
    for (const IMFileTransfer& transfer :
         TRY(hub_.store.attachments.abandonedUploads(hub_.currentServerTime() - unclaimedTimeMax)))
        failed(transfer.guid, posixError(posix::cancelled, "its message was not sent"));
    return {};
}

void IMDFileTransferCenter::addProgress(IMFileTransfer& transfer) const {
    if (const auto found = transferredBytes_.find(transfer.guid); found != transferredBytes_.end())
        transfer.properties[transferProperty::transferredBytes] = found->second;
}

// The copy lies in a folder of our own naming.
bool IMDFileTransferCenter::create(IMFileTransfer transfer, const Path& source) {
    const Path folder = hub_.store.attachments.folder / hub_.stringGUID();
    transfer.path = folder / withoutControlCharacters(source.filename().native());
    transfer.date = hub_.currentServerTime();
    transfer.isOutgoing = true;
    if (transfer.typeIdentifier.empty()) transfer.typeIdentifier = types::forFileName(source);
    if (transfer.mimeType.empty()) transfer.mimeType = mimeTypeFor(transfer.typeIdentifier);

    const auto keep = [&]() -> Result<void> {
        transfer.size = TRY(copyRegularFile(source, transfer.path));
        return hub_.store.attachments.storeAttachment(transfer);
    };
    if (const Result<void> kept = keep(); !kept) {
        std::error_code ignored;
        remove_all(folder, ignored);
        warning_log.warning("Could not keep the file of transfer %@: %@", transfer.guid, kept.error());
        return false;
    }
    announce(transfer);
    return true;
}

std::optional<std::string> IMDFileTransferCenter::guidForNewOutgoingTransferWithLocalURL(std::string_view url) {
    const std::string guid = hub_.stringGUID();
    return create({.guid = guid}, pathOfFileURL(url).value_or("")) ? std::optional(guid) : std::nullopt;
}

void IMDFileTransferCenter::_handleFileTransferCreated(const std::string& guid, const Dictionary& properties, int pid) {
    if (transferForGUID(guid)) return warning_log.warning("There is a transfer %@ already", guid);
    IMFileTransfer transfer{.guid = guid};
    describe(transfer, properties);
    transfer.properties["creatorPID"] = pid;
    create(std::move(transfer), properties.get("path", ""));
}

void IMDFileTransferCenter::_handleFileTransferUpdated(const std::string& guid, const Dictionary& properties) {
    change(guid, [&](IMFileTransfer& transfer) { describe(transfer, properties); });
}

void IMDFileTransferCenter::_handleFileTransferAccepted(const std::string& guid, const Acceptance& acceptance) {
    if (!succeeded(hub_.unsent.hold())) return;
    change(guid, [&](IMFileTransfer& transfer) {
        if (transfer.state == TransferState::waiting || transfer.state == TransferState::failed)
            transfer.state = TransferState::accepted;
        transfer.properties.erase(transferProperty::stopped);
        transfer.properties.erase(transferProperty::failure);
        transfer.properties["acceptance"] = Dictionary{
            {"path", acceptance.path}, {"autoRename", acceptance.autoRename}, {"overwrite", acceptance.overwrite}};
    });
    hub_.downloads.tryAgain();
}

// A file travels only with a message, which names who gets it.
void IMDFileTransferCenter::_handleSendFileTransfer(const std::string& guid) {
    const std::optional<IMFileTransfer> transfer = transferForGUID(guid);
    if (transfer && transfer->isUnderWay() && !hub_.store.attachments.belongsToMessage(guid).valueOr(true))
        failed(guid, posixError(posix::notSupported, "it belongs to no message"));
}

void IMDFileTransferCenter::_handleFileTransferStopped(const std::string& guid) {
    bool wasUnderWay = false;
    change(guid, [&](IMFileTransfer& transfer) {
        if (wasUnderWay = transfer.isUnderWay(); !wasUnderWay) return;
        transfer.state = TransferState::failed;
        transfer.properties.merge({{transferProperty::stopped, true}, {transferProperty::failure, "it was stopped"}});
    });
    if (!wasUnderWay) return;
    // A handler may end any subscription.
    const auto next = [&] { return std::ranges::find(stopHandlers_, guid, &std::pair<std::string, Task>::first); };
    for (auto found = next(); found != stopHandlers_.end(); found = next()) {
        found->first.clear();
        std::exchange(found->second, nullptr)();
    }
}

void IMDFileTransferCenter::_handleFileTransferRemoved(const std::string& guid) {
    _handleFileTransferStopped(guid);
    if (!hub_.store.attachments.belongsToMessage(guid).valueOr(true))
        orEmpty(hub_.store.attachments.deleteAttachmentsWithGUIDs({guid}));
}

bool IMDFileTransferCenter::markAttachment(const std::string& guid, const std::string& sender,
                                           const std::vector<std::string>& recipients, bool isIncoming) {
    return change(guid, [&](IMFileTransfer& transfer) {
        transfer.properties["origin"] =
            Dictionary{{"sender", sender}, {"recipients", toArray(recipients)}, {"isIncoming", isIncoming}};
    });
}

// Files travel with their original bytes, so the variant is the file itself.
bool IMDFileTransferCenter::initiateHighQualityDownload(const std::string& guid) {
    const std::optional<IMFileTransfer> transfer = transferForGUID(guid);
    if (!transfer) return false;
    std::error_code ignored;
    const bool isHere = (transfer->isOutgoing || transfer->state == TransferState::finished) &&
                        std::filesystem::is_regular_file(transfer->path, ignored);
    Dictionary outcome{{IMDFileTransferHighQualityDownloadCompletedGUIDKey, guid},
                       {IMDFileTransferHighQualityDownloadCompletedSuccessKey, isHere}};
    if (isHere) outcome[IMDFileTransferHighQualityDownloadCompletedFileURLKey] = fileURLForPath(transfer->path);
    hub_.program.mainQueue->async(lifetime_.guard([this, outcome] {
        NotificationCenter::current()->post(IMDFileTransferHighQualityDownloadCompletedNotification, this, outcome);
    }));
    return true;
}
