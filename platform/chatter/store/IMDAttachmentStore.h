#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/values/Files.h"

class Device;
class Queue;
class StoreFile;

// Keys of a transfer's properties.
namespace transferProperty {
inline constexpr std::string_view stored = "stored", storedFor = "storedFor";  // a StoredFile, and its message's GUID
inline constexpr std::string_view stopped = "stopped", failure = "failure";    // true; why it has failed, in words
inline constexpr std::string_view preview = "previewPath";
inline constexpr std::string_view transferredBytes = "transferredBytes";  // never stored
}  // namespace transferProperty

// A file that belongs to a message, or is on its way to or from one.
struct IMFileTransfer {
    enum class State : std::uint8_t { waiting, accepted, transferring, finished, failed };
    enum class CloudState : std::uint8_t { here, alsoInCloud, purged };

    std::string guid;
    std::string path;  // absolute
    std::string typeIdentifier, mimeType;
    std::int64_t size = 0;
    MessageTime date = 0;
    bool isOutgoing = false, isSticker = false, hideAttachment = false;
    State state = State::waiting;
    Dictionary properties;  // such as "stickerUserInfo"
    CloudState cloudState = CloudState::here;

    bool isUnderWay() const { return state < State::finished; }
    bool canBeSent() const {
        return isOutgoing ? !properties.contains(transferProperty::stopped) : state == State::finished;
    }

    // Its columns, and its keys on the wire.
    static void fields(auto& transfer, auto field) {
        field("GUID", transfer.guid);
        field("path", transfer.path);
        field("typeIdentifier", transfer.typeIdentifier);
        field("mimeType", transfer.mimeType);
        field("size", transfer.size);
        field("date", transfer.date);
        field("isOutgoing", transfer.isOutgoing);
        field("isSticker", transfer.isSticker);
        field("hideAttachment", transfer.hideAttachment);
        field("state", transfer.state);
        field("properties", transfer.properties);
        field("cloudState", transfer.cloudState);
    }
};

// The attachments of a store. It deletes only files that lie in its folder. For its file's queue.
class IMDAttachmentStore {
public:
    using Attachments = std::vector<IMFileTransfer>;

    IMDAttachmentStore(StoreFile& file, const Device& device);

    Result<std::optional<IMFileTransfer>> attachmentWithGUID(const std::string& guid);
    Result<Attachments> attachmentsIn(const Conversation& conversation);  // the oldest first
    Result<Attachments> attachmentsUnderWay();
    Result<Attachments> unfinishedDownloads();  // their senders take turns: many files of one hold up no other's
    // Under way, although their message is not: it has failed or is gone, or none has claimed them since that time.
    Result<Attachments> abandonedUploads(MessageTime unclaimedSince);

    Result<bool> belongsToMessage(const std::string& guid);
    Result<bool> wasDeleted(const std::string& guid);

    Result<void> storeAttachment(const IMFileTransfer& attachment);  // over the one with its GUID
    Result<void> deleteAttachmentsWithGUIDs(const std::vector<std::string>& guids);
    // Deletes those that belong to no message and are not under way.
    Result<void> cleanseAttachments();

    Path previewOf(const IMFileTransfer& attachment) const;  // where it would lie
    void removeFiles(const IMFileTransfer& attachment) const;

    const Path folder;
    std::shared_ptr<Queue> removals;  // where the files of what is deleted are removed; without it, at once

private:
    Result<Attachments> attachmentsWhere(const std::string& condition, const Array& arguments = {});

    const Path previews_;
    StoreFile& file_;
};
