#pragma once

#include <map>

#include "platform/chatter/IMDChat.h"
#include "platform/values/Result.h"

class StoreFile;

// The chats of a store, with their participants. For its file's queue.
class IMDChatStore {
public:
    using Chats = std::vector<IMDChat>;

    explicit IMDChatStore(StoreFile& file) : file_(file) {}

    Result<std::optional<IMDChat>> chatWithGUID(const std::string& guid);
    Result<Chats> chatsIn(const Conversation& conversation);
    Result<Chats> chatsWithMessage(const std::string& messageGUID);
    Result<Chats> chats();                                        // the one with the newest message first
    Result<std::map<std::int64_t, std::int64_t>> unreadCounts();  // by the chat's row
    Result<std::map<std::int64_t, std::int64_t>> failedCounts();  // likewise

    Result<IMDChat> storeChat(IMDChat chat);  // over the one with its GUID; answers it with its row
    // Not its messages. A group that the user has left stays, since some may write to him who have not heard of it.
    Result<void> deleteChat(const IMDChat& chat);
    Result<void> storeHandle(const std::string& id, const std::string& service);

    // Gives the handles of one address, on whatever service, the same `person`.
    Result<void> populatePersons();

private:
    Result<Chats> chatsWhere(const std::string& condition, const Array& arguments);

    StoreFile& file_;
};
