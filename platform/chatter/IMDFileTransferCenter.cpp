#include "platform/chatter/IMDFileTransferCenter.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/filetypes/Types.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

using TransferState = IMFileTransfer::State;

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
    if (!succeeded(hub_.store.attachments.storeAttachment(*transfer))) return false;
    listeners().send("fileTransfer:updatedWithProperties:", guid, *transfer);
    return true;
}

// The copy lies in a folder of our own naming.
bool IMDFileTransferCenter::create(IMFileTransfer transfer, const Path& source) {
    const Path folder = hub_.store.attachments.folder / hub_.stringGUID();
    transfer.path = folder / withoutControlCharacters(source.filename().native());
    transfer.date = hub_.currentServerTime();
    transfer.isOutgoing = true;
    if (transfer.typeIdentifier.empty()) transfer.typeIdentifier = types::forFileName(source);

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
    listeners().send("fileTransfer:createdWithProperties:", transfer.guid, transfer);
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
    change(guid, [&](IMFileTransfer& transfer) {
        if (transfer.state == TransferState::waiting) transfer.state = TransferState::accepted;
        transfer.properties["acceptance"] = Dictionary{
            {"path", acceptance.path}, {"autoRename", acceptance.autoRename}, {"overwrite", acceptance.overwrite}};
    });
}

void IMDFileTransferCenter::_handleSendFileTransfer(const std::string& guid) {
    change(guid, [](IMFileTransfer& transfer) {
        if (!transfer.isUnderWay()) return;
        transfer.state = TransferState::failed;
        transfer.properties["error"] = static_cast<int>(SendError::attachment);
    });
}

void IMDFileTransferCenter::_handleFileTransferStopped(const std::string& guid) {
    change(guid, [](IMFileTransfer& transfer) {
        if (transfer.isUnderWay()) transfer.state = TransferState::failed;
    });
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
