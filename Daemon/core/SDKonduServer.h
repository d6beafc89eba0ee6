#pragma once

#include <atomic>
#include <set>

#include "Daemon/core/ClientAssertions.h"
#include "Daemon/core/RunningFeatures.h"
#include "Daemon/core/SDKonduConnection.h"

namespace kondu {
class Listener;
}

// The client service, and the agents that share its queue: the main one, or the high-priority one where the preference
// "highPriorityQueue" was set at the start. Owned by the daemon. Its functions are for any queue.
class SDKonduServer : public std::enable_shared_from_this<SDKonduServer> {
public:
    // What the rest of the daemon adds; both are called on the main queue.
    struct Daemon {
        std::function<std::string(std::string_view what)> state;
        Task prefsChanged;
    };

    SDKonduServer(std::shared_ptr<const CoreRegistry> registry, Daemon daemon);

    void activate(Task activated);  // `activated` comes on the main queue
    void invalidate();              // at the program's end, when no queue runs any more

    // A client inside the daemon. It lasts as long as the answer is held.
    std::shared_ptr<kondu::Target> attachLocalClient(kondu::Peer peer);

    // See SFCoreRequests::diagnosticShow. The text comes on the main queue.
    void stateDump(std::string what, std::function<void(std::string)> done);

    const std::shared_ptr<const CoreRegistry> registry;
    const std::shared_ptr<Queue> dispatchQueue;
    ClientAssertions assertions;  // on that queue

private:
    using ClientNumber = std::uint64_t;

    void onqueue_activate();
    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void addClient(ClientNumber number, kondu::Peer peer);
    void receive(ClientNumber number, kondu::Call call);
    void prefsChanged();
    std::string ownState(std::string_view what) const;

    const Daemon daemon_;
    RunningFeatures agents_;
    std::map<ClientNumber, SDKonduConnection> clients_;
    std::set<ClientNumber> localClients_;                           // those of them that are the daemon itself
    std::vector<std::pair<ClientNumber, kondu::Call>> earlyCalls_;  // made inside the daemon before the activation
    std::atomic<ClientNumber> lastClient_ = 0;
    std::shared_ptr<kondu::Listener> listener_;
    Subscription prefsObserver_;
};
