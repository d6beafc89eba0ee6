#include "messaging/parleyd/requests/Requests.h"
#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"

namespace {

constexpr Log highQuality_log{"IMDaemon_FileTransfers"}, stickerRequest_log{"IMDSticker"};

bool namesATransfer(const std::string& guid, std::string_view request) {
    if (guid.empty()) warning_log.warning("Empty guid passed to: %{public}s", request);
    return !guid.empty();
}

void _handleHighQualityDownloadCompletedNotification(const Notification& notification) {
    const Dictionary& outcome = notification.userInfo;
    const std::string guid = outcome.get(IMDFileTransferHighQualityDownloadCompletedGUIDKey, "");
    const Broadcaster listeners = sharedDaemon().broadcasterForChatListenersWithMessageContext();
    if (!outcome.get(IMDFileTransferHighQualityDownloadCompletedSuccessKey, false)) {
        highQuality_log.info("High quality download failed for transfer with GUID %@", guid);
        return listeners.send("fileTransferHighQualityDownloadFailed:", guid);
    }
    const Path path =
        pathOfFileURL(outcome.get(IMDFileTransferHighQualityDownloadCompletedFileURLKey, "")).value_or("");
    highQuality_log.info("High quality download succeeded for GUID %@, located at path %@", guid, path);
    listeners.send("fileTransfer:highQualityDownloadSucceededWithPath:", guid, path.native());
}

// The program's one, from the first request on.
struct HighQualityVariantObserver {
    const Subscription completions = NotificationCenter::current()->observe(
        IMDFileTransferHighQualityDownloadCompletedNotification, _handleHighQualityDownloadCompletedNotification);
};

}  // namespace

void deleteFileTransfer(Request& request, const std::string& guid) {
    if (!guid.empty()) orEmpty(request.hub.store.attachments.deleteAttachmentsWithGUIDs({guid}));
}

void sendStandaloneFileTransfer(Request& request, const std::string& guid) {
    if (namesATransfer(guid, request.call.method)) request.hub.transfers._handleSendFileTransfer(guid);
}

void fileTransferCreated(Request& request, const std::string& guid, const Dictionary& properties) {
    if (!namesATransfer(guid, request.call.method)) return;
    Log{"Transfers"}.info("File transfer: %@   created with properties: %@", guid, properties);
    request.hub.transfers._handleFileTransferCreated(guid, properties, request.pid);
}

void fileTransferUpdated(Request& request, const std::string& guid, const Dictionary& properties) {
    if (namesATransfer(guid, request.call.method)) request.hub.transfers._handleFileTransferUpdated(guid, properties);
}

void fileTransferAccepted(Request& request, const std::string& guid, const std::string& path, bool autoRename,
                          bool overwrite) {
    if (namesATransfer(guid, "acceptedWithPath:"))
        request.hub.transfers._handleFileTransferAccepted(guid, {path, autoRename, overwrite});
}

void fileTransferStopped(Request& request, const std::string& guid) {
    if (namesATransfer(guid, request.call.method)) request.hub.transfers._handleFileTransferStopped(guid);
}

void fileTransferRemoved(Request& request, const std::string& guid) {
    if (namesATransfer(guid, request.call.method)) request.hub.transfers._handleFileTransferRemoved(guid);
}

void markAttachment(Request& request, const std::string& guid, const std::string& sender, const Texts& recipients,
                    bool isIncoming) {
    request.results = {request.hub.transfers.markAttachment(guid, sender, recipients, isIncoming)};
}

void downloadHighQualityVariant(Request& request, const std::string& guid) {
    request.hub.program.shared<HighQualityVariantObserver>();
    if (request.hub.transfers.initiateHighQualityDownload(guid)) return;
    highQuality_log.info("Unable to locate transfer for GUID %@, failing high quality download fast", guid);
    request.daemon.broadcasterForChatListenersWithMessageContext().send("fileTransferHighQualityDownloadFailed:", guid);
}

void downloadSticker(Request&, const std::string& guid) {
    stickerRequest_log.info("Got a request to download sticker with GUID %@ stickerStore %{public}@", guid,
                            "IMDStickerRegistry");
}

void downloadStickerPack(Request&, const std::string& guid, bool /*isIncomingMessage*/, bool /*ignoreCache*/) {
    stickerRequest_log.info("Got a request to download sticker pack with GUID %@ stickerStore %{public}@", guid,
                            "IMDStickerRegistry");
}
