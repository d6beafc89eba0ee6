#pragma once

#include <functional>

#include "platform/chatter/IMDChat.h"
#include "platform/values/Result.h"

class IMDAttachmentStore;
class IMDChatStore;
class StoreFile;

// How a message is stored over the one with its GUID.
struct StoreOptions {
    bool forceReplace = false;  // else what the given message leaves unset stays
    bool modifyError = false;
    bool modifyFlags = false;
    std::uint64_t flagMask = 0;  // the flags that change; 0 means all
};

// The messages of a store. Nothing is cached. A list of the newest N comes oldest first. For its file's queue.
class IMDMessageStore {
public:
    using GUIDs = std::vector<std::string>;
    using Items = std::vector<IMItem>;

    IMDMessageStore(StoreFile& file, IMDChatStore& chats, IMDAttachmentStore& attachments)
        : file_(file), chats_(chats), attachments_(attachments) {}

    Result<std::optional<IMItem>> itemWithGUID(const std::string& guid);
    Result<std::optional<IMItem>> messageWithGUID(const std::string& guid);  // nothing for an item of another type
    Result<Items> messagesWithGUIDs(const GUIDs& guids);                     // those that are there, in this order
    Result<bool> wasDeleted(const std::string& guid);
    Result<std::vector<IMDChat>> chatsForMessageGUID(const std::string& guid);
    Result<std::optional<IMDChat>> chatForMessageGUID(const std::string& guid);

    // Both answer the item as it is now stored. A new one belongs to no chat until it is added to one.
    Result<IMItem> storeMessage(const IMItem& message, const StoreOptions& options);
    Result<IMItem> storeItem(const IMItem& item) { return storeMessage(item, {}); }
    // Changes the one that is there, if one is, and answers it as it is then.
    Result<std::optional<IMItem>> changeItem(const std::string& guid, const std::function<void(IMItem&)>& change);
    Result<IMItem> addNewItem(const IMItem& item, IMDChat& chat);  // stores both; the chat gets its row
    // For a client that stores and does not send. What a new item leaves unset is taken from the chat.
    Result<IMItem> storeItemInChat(IMItem item, const IMDChat& chat, MessageTime now);
    Result<void> addItem(const IMItem& stored, const IMDChat& chat);
    Result<void> updateUnformattedID(const std::string& unformatted, const std::string& buddyID,
                                     const std::string& service);

    // The newest before that message; without a GUID the newest of all, and for an unknown one none.
    Result<Items> messagesIn(const Conversation& conversation, const std::string& beforeGUID, std::uint64_t limit);
    Result<Items> messagesBeforeAndAfterGUID(const std::string& guid, const Conversation& conversation,
                                             std::uint64_t before, std::uint64_t after);  // with that one
    // When none is unread: the message with the other GUID, if there is one.
    Result<Items> unreadMessagesIn(const Conversation& conversation, std::uint64_t limit,
                                   const std::string& fallbackGUID);
    Result<std::vector<std::string>> frequentRepliesIn(const Conversation& conversation, std::uint64_t limit);
    Result<std::optional<IMItem>> lastMessageOf(const IMDChat& chat);

    // Marks the others' messages, or what the user has sent, up to and with that one. Answers those that were unread.
    enum class FromMe { no, yes };
    Result<GUIDs> markMessagesAsRead(const Conversation& conversation, const std::string& upToGUID,
                                     MessageTime readDate, FromMe fromMe);

    // Both answer what was there. The GUIDs stay known as deleted, so that no late copy brings a message back.
    Result<GUIDs> deleteMessageGUIDs(const GUIDs& guids);
    Result<GUIDs> deleteMessagesIn(const Conversation& conversation, MessageTime sentUntil = INT64_MAX);
    Result<void> noteAsDeleted(const GUIDs& guids);

    // About the whole store; each has its partial index.
    Result<std::int64_t> unreadCount();  // outside filtered chats
    Result<MessageTime> lastFailedMessageDate();
    Result<std::int64_t> unsentCount(const std::string& service);
    Result<bool> hasUnsentMessages();
    // The oldest first.
    Result<Items> unsentMessages();  // the user's that are neither sent nor failed
    Result<Items> expiringMessages();
    // Of the undelivered ones those to one person that have not failed. In the unprotected file, whose rows are
    // numbered anew, none is skipped.
    Result<Items> undeliveredOneToOneQuillets(std::int64_t afterRow, std::uint64_t limit = UINT64_MAX);
    Result<bool> hasExpiringMessages();
    Result<std::int64_t> greatestRow();
    Result<std::int64_t> sequenceNumber();  // the last row number that was given out
    Result<Items> messagesThatNeedSyncWithNimbase(std::uint64_t limit);
    Result<Items> messagesAfterRow(std::int64_t row, std::uint64_t limit);
    // first < row <= last; it ends early once it has more than that many bytes.
    Result<Items> messagesBetweenRows(std::int64_t first, std::int64_t last, std::size_t bytesMax);
    Result<GUIDs> copyMessagesThatNeedToBeDeletedInNimbase(std::uint64_t limit);

    // How many rows each table has, and how many of them the cloud lacks: "messages", "dirtyMessages", and so on.
    Result<Dictionary> statistics();

private:
    struct Place {  // in a chat's history
        MessageTime date = INT64_MAX;
        std::int64_t row = INT64_MAX;
    };
    enum class Direction { back, forward };

    Result<std::optional<Place>> placeOf(const std::string& guid);
    Result<Items> itemsFrom(const std::string& source, const Array& arguments, std::size_t bytesMax = SIZE_MAX);
    Result<Items> page(const Conversation& conversation, Place beyond, Direction direction, std::uint64_t limit);
    Result<void> put(const IMItem& item);

    StoreFile& file_;
    IMDChatStore& chats_;
    IMDAttachmentStore& attachments_;
};
