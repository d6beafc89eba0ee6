#pragma once

#include "platform/chatter/IMDChat.h"

class Chatterhub;
class ContactStore;

// Whose messages go into a filtered chat and wake nobody: the groups in the preferences, the addresses on an account's
// block list, and those of the blocked contacts. Lives on the main queue.
class Blocklist {
public:
    explicit Blocklist(Chatterhub& hub);
    ~Blocklist();

    void blacklistGroupId(const std::string& groupID);
    bool blocksGroup(const std::string& groupID) const;
    bool blocksAddress(const std::string& address) const;

private:
    Chatterhub& hub_;
    const std::unique_ptr<ContactStore> contacts_;
};
