#pragma once

#include <atomic>
#include <map>

#include "Daemon/core/BrowserWorker.h"
#include "Daemon/core/LegacyContext.h"
#include "Daemon/core/LegacyHoldings.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "vuvidir/SFLocalDaemon.h"

class SDNetworkOperation;
namespace kondu {
class Listener;
}

// The service for browsers and operations, one on each connection; see vuvidir/LegacyMessages.h. Lives on the main
// queue; owned by the daemon.
class LegacyEndpoint : public std::enable_shared_from_this<LegacyEndpoint> {
public:
    explicit LegacyEndpoint(BrowserWorker::Factory browserFactory);

    void activate();
    void invalidate();

    // A client inside the daemon; for any queue. It lasts as long as the answer is held.
    SFLocalDaemon::Send attachLocalClient(LegacyPeer peer);

    std::string state() const;

private:
    using ClientNumber = std::uint64_t;
    struct Client {
        LegacyPeer peer;
        std::shared_ptr<LegacyContext> context;
        LegacyHoldings holdings;
        std::optional<Subscription> memory;  // what they take

        void setContext(std::shared_ptr<LegacyContext> next);
    };

    void handleNewConnection(const std::shared_ptr<kondu::Connection>& connection);
    void removeClient(ClientNumber number);

    void handleMessage(ClientNumber number, const Dictionary& message);
    void handleOperationMessage(const Dictionary& message, Client& client);
    void handleBrowserMessage(const Dictionary& message, Client& client);
    void createOperation(const Dictionary& message, Client& client);
    void createBrowser(const Dictionary& message, Client& client);
    std::shared_ptr<SDNetworkOperation> takeAnnounced(const std::string& name);

    const std::shared_ptr<Queue> queue_;
    const BrowserWorker::Factory browserFactory_;
    std::map<ClientNumber, Client> clients_;
    std::atomic<ClientNumber> lastClient_ = 0;
    std::shared_ptr<kondu::Listener> listener_;
};
