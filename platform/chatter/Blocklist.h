#pragma once

#include <set>

#include "platform/chatter/IMDChat.h"
#include "platform/queues/Lifetime.h"

class Chatterhub;
class ContactStore;

// Whose messages go into a filtered chat and wake nobody: the addresses on an account's block list, and those of the
// blocked contacts. It also knows who is a contact at all. Lives on the main queue.
class Blocklist {
public:
    explicit Blocklist(Chatterhub& hub);
    ~Blocklist();

    // Before a question about somebody who writes. After a failure whoever was blocked stays so; what is damaged blocks
    // nobody.
    Result<void> readContacts();
    bool blocksAddress(const std::string& address) const;
    bool isContact(const std::string& address);

private:
    Chatterhub& hub_;
    const std::unique_ptr<ContactStore> contacts_;
    std::set<std::string> addressesOfContacts_;
    std::optional<std::set<std::string>> contactAddresses_;  // from the first question to the next change
    Subscription contactChanges_;
};
