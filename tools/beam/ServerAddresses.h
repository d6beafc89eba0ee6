#pragma once

#include "platform/queues/Timer.h"
#include "vuvidir/SFNode.h"
#include "vuvidir/SFOperation.h"

// Has conveyd resolve the servers that announce themselves, a few at a time. By that it also learns which mounted
// volumes are theirs. Lives on the main queue.
class ServerAddresses {
public:
    explicit ServerAddresses(Task changed) : changed_(std::move(changed)) {}

    void serversChanged(const SFNodeList& nodes);
    // Nothing until its first resolve has ended; empty when that has failed.
    std::optional<std::string> addressOf(const SFNode& server) const;

private:
    struct Server {
        SFNode node;
        std::string protocol;
        bool isResolved = false;  // for that protocol
        std::optional<std::string> address;
        std::unique_ptr<SFOperation> operation;
        std::unique_ptr<Timer> limit;
    };

    void resolveMore();
    void resolve(Server& server);
    void resolved(Server& server, std::string address);

    const Task changed_;
    std::map<std::string, Server> servers_;  // by the service's name
};
