#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/values/Files.h"

class StoreFile;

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

    IMDAttachmentStore(StoreFile& file, Path folder) : folder(std::move(folder)), file_(file) {}

    Result<std::optional<IMFileTransfer>> attachmentWithGUID(const std::string& guid);
    Result<Attachments> attachmentsIn(const Conversation& conversation);  // the oldest first
    Result<Attachments> attachmentsWithCloudState(IMFileTransfer::CloudState state);
    Result<Attachments> attachmentsUnderWay();

    Result<bool> belongsToMessage(const std::string& guid);

    Result<void> storeAttachment(const IMFileTransfer& attachment);  // over the one with its GUID
    Result<void> deleteAttachmentsWithGUIDs(const std::vector<std::string>& guids);
    // Deletes those that belong to no message and are not under way.
    Result<void> cleanseAttachments();

    const Path folder;

private:
    Result<Attachments> attachmentsWhere(const std::string& condition, const Array& arguments = {});

    StoreFile& file_;
};
