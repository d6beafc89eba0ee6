#pragma once

#include <set>

#include "platform/chatter/IMDChat.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

class Chatterhub;
class ContactStore;

// Whose messages go into a filtered chat and wake nobody: the groups in the preferences, the addresses on an account's
// block list, and those of the blocked contacts. Lives on the main queue.
class Blocklist {
public:
    explicit Blocklist(Chatterhub& hub);
    ~Blocklist();

    Result<void> load();  // once; what is damaged blocks nobody
    // Before a question about somebody who writes. After a failure whoever was blocked stays so.
    Result<void> readContacts();
    bool blocksGroup(const std::string& groupID) const { return groups_.contains(groupID); }
    bool blocksAddress(const std::string& address) const;

    void blacklistGroupId(const std::string& groupID);

private:
    void storeGroups();

    Chatterhub& hub_;
    const std::unique_ptr<ContactStore> contacts_;
    std::set<std::string> groups_, addressesOfContacts_;
    bool isUnstored_ = false;  // some group; it is blocked all the same
    Backoff storing_;
    const Subscription atExit_;
};
