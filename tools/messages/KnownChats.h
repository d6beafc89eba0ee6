#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/values/Result.h"

// What the daemon's set-up information says about chats and accounts, and how a person names a chat.

struct ListedChat : IMDChat {
    std::int64_t unreadCount = 0, failedCount = 0;
    std::optional<IMItem> lastMessage;
};
std::vector<ListedChat> chatsOfSetup(const Dictionary& information);  // the newest first
// Fails when the daemon cannot read its store, as before the first unlock: it then lists no chats, whether there are
// any or not.
Result<void> checkChatsAreKnown(const Dictionary& information);
std::string textForNoMessage(const std::string& guid);  // that there is none, or why that is not known

// "a@example.com, +1 555 0100" as plain handles, each once. Empty unless each piece looks like an address.
std::vector<std::string> addressesIn(std::string_view typed);
// The same without the user's own, who is in each chat anyway; unless there are no others.
std::vector<std::string> recipientsIn(std::string_view typed, const Dictionary& information);

// The chat with that GUID; else those, on any service, of that address or with just these members; else of that name.
std::vector<ListedChat> chatsCalled(std::string_view typed, const Dictionary& information);
// The same if they are one person's or one group's; else an error whose text is for the user.
Result<std::vector<ListedChat>> theChatCalled(std::string_view typed, const Dictionary& information);

struct ListedAccount {
    std::string accountID, service, loginStatusMessage;
    std::vector<std::string> addresses;
    bool isActive = false;
    std::uint32_t loginStatus = 0;
    std::int64_t waitingCount = 0;

    static void fields(auto& account, auto field) {
        field("accountID", account.accountID);
        field("service", account.service);
        field("loginStatusMessage", account.loginStatusMessage);
        field("addresses", account.addresses);
        field("isActive", account.isActive);
        field("loginStatus", account.loginStatus);
        field("waitingCount", account.waitingCount);
    }
};
std::vector<ListedAccount> accountsOfSetup(const Dictionary& information);
