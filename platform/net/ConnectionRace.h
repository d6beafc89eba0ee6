#pragma once

#include "platform/net/Network.h"
#include "platform/queues/Timer.h"

// Connects to whichever address of a host answers first. They start in their order, each a moment after the one before
// or as soon as one has failed. The time limit is the caller's. Lives on its queue; destroying it ends all attempts.
class ConnectionRace {
public:
    // Once, later: with the winner's place in the list, or the error of the last to fail. May destroy the race.
    using Done = std::function<void(Result<NetworkConnection>, std::size_t place)>;

    ConnectionRace(std::shared_ptr<Network> network, std::vector<NetworkAddress> addresses, NetworkRoute route,
                   std::shared_ptr<Queue> queue, Done done);

private:
    void startNext();
    void settled(std::size_t place, Result<NetworkConnection> connection);

    const std::shared_ptr<Network> network_;
    const std::vector<NetworkAddress> addresses_;
    const NetworkRoute route_;
    const std::shared_ptr<Queue> queue_;
    Done done_;
    std::vector<Subscription> attempts_;
    std::size_t failures_ = 0;
    Timer headStart_;
};
