#pragma once

#include "platform/chatter/IMDChat.h"

class Chatterhub;

// Whose messages go into a filtered chat and wake nobody: the groups in the preferences, and the addresses on an
// account's block list. Lives on the main queue.
class Blocklist {
public:
    explicit Blocklist(Chatterhub& hub) : hub_(hub) {}

    void blacklistGroupId(const std::string& groupID);
    bool blocksGroup(const std::string& groupID) const;
    bool blocksAddress(const std::string& address) const;

private:
    Chatterhub& hub_;
};
