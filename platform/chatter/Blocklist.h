#pragma once

#include <set>

#include "platform/chatter/IMDChat.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

class Chatterhub;
class ContactStore;

// Whose messages go into a filtered chat and wake nobody: the groups in the preferences, the addresses on an account's
// block list, and those of the blocked contacts. It also knows who is a contact at all. Lives on the main queue.
class Blocklist {
public:
    explicit Blocklist(Chatterhub& hub);
    ~Blocklist();

    // Before a question about somebody who writes. While it cannot be read, whoever was blocked stays so; an error
    // means that nobody knows yet, and does not last: a damaged file must not silence everybody.
    Result<void> read();
    bool blocksGroup(const std::string& groupID) const;
    bool blocksAddress(const std::string& address) const;

    void blacklistGroupId(const std::string& groupID);
    bool isContact(const std::string& address);

private:
    struct Blocked {
        std::set<std::string> groups, addressesOfContacts;
    };
    Result<Blocked> load() const;
    void storeGroups();

    Chatterhub& hub_;
    const std::unique_ptr<ContactStore> contacts_;
    std::optional<Blocked> blocked_;  // as it could last be read
    std::optional<Instant> unknownSince_;
    std::set<std::string> unstoredGroups_;  // blocked all the same
    Backoff storing_;
    const Subscription atExit_;
    std::optional<std::set<std::string>> contactAddresses_;  // from the first question to the next change
    Subscription contactChanges_;
};
