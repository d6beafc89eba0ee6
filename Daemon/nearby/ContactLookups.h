#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Bytes.h"

// Asks about contacts on a queue of its own, since the answers wait for the address book. They come on the agent's
// queue, and are empty when there is no such contact.
class ContactLookups {
public:
    using Answer = std::function<void(std::string)>;

    explicit ContactLookups(std::shared_ptr<Queue> queue);

    void identifierForMediumHashes(Bytes hashes, Answer answer) const;
    void identifierForEmailHash(std::string emailHash, std::string phoneHash, Answer answer) const;
    void nameForIdentifier(std::string identifier, Answer answer) const;

private:
    void lookUp(std::function<std::string()> question, Answer answer) const;

    const std::shared_ptr<Queue> queue_, worker_;
};
