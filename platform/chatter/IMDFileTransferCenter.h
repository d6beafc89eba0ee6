#pragma once

#include <list>
#include <map>

#include "platform/chatter/store/IMDAttachmentStore.h"
#include "platform/chatterbase/Broadcaster.h"
#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

class Chatterhub;

// Posted inside the daemon. The user information has the transfer's GUID, the success, and with that a file URL.
inline constexpr const char* IMDFileTransferHighQualityDownloadCompletedNotification =
    "IMDFileTransferHighQualityDownloadCompletedNotification";
inline constexpr const char* IMDFileTransferHighQualityDownloadCompletedGUIDKey =
    "IMDFileTransferHighQualityDownloadCompletedGUIDKey";
inline constexpr const char* IMDFileTransferHighQualityDownloadCompletedSuccessKey =
    "IMDFileTransferHighQualityDownloadCompletedSuccessKey";
inline constexpr const char* IMDFileTransferHighQualityDownloadCompletedFileURLKey =
    "IMDFileTransferHighQualityDownloadCompletedFileURLKey";

// Keeps the transfers in the store, and a copy of each outgoing file in the attachments' folder. Their changes and
// their progress are told to the listeners for transfers. Lives on the main queue.
class IMDFileTransferCenter {
public:
    explicit IMDFileTransferCenter(Chatterhub& hub) : hub_(hub) {}

    std::string contextStamp();  // differs after each change
    Array allFileTransfers();    // those under way
    std::optional<IMFileTransfer> transferForGUID(const std::string& guid);
    bool change(const std::string& guid, const std::function<void(IMFileTransfer&)>& change);  // false: it was not

    // For those who move the files. False: that could not be stored.
    void announce(const IMFileTransfer& transfer) const;  // a new one
    void began(const std::string& guid);
    void progressed(const std::string& guid, const ferrywright::Progress& progress);
    bool finished(const std::string& guid, const Dictionary& properties);
    bool failed(const std::string& guid, const Error& why);
    Subscription whenStopped(const std::string& guid, Task handler);
    Result<void> failAbandoned();                      // outgoing ones that no message waits for
    void addProgress(IMFileTransfer& transfer) const;  // to its properties

    // Nothing for what is no regular file, or cannot be copied.
    std::optional<std::string> guidForNewOutgoingTransferWithLocalURL(std::string_view url);

    // The properties are a transfer's keys on the wire, with "path" naming the client's file.
    void _handleFileTransferCreated(const std::string& guid, const Dictionary& properties, int pid);
    void _handleFileTransferUpdated(const std::string& guid, const Dictionary& properties);
    struct Acceptance {
        std::string path;
        bool autoRename = false, overwrite = false;
    };
    // Takes back a stop, and begins a failed download again.
    void _handleFileTransferAccepted(const std::string& guid, const Acceptance& acceptance);
    void _handleSendFileTransfer(const std::string& guid);
    void _handleFileTransferStopped(const std::string& guid);
    void _handleFileTransferRemoved(const std::string& guid);

    bool markAttachment(const std::string& guid, const std::string& sender, const std::vector<std::string>& recipients,
                        bool isIncoming);
    bool initiateHighQualityDownload(const std::string& guid);  // true: the notification follows

private:
    Broadcaster listeners() const;
    bool create(IMFileTransfer transfer, const Path& source);

    Chatterhub& hub_;
    std::map<std::string, std::int64_t> transferredBytes_;  // of those that move, by GUID
    std::list<std::pair<std::string, Task>> stopHandlers_;
    Lifetime lifetime_;
};
