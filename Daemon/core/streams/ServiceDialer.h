#pragma once

#include "platform/dnssd/ServiceDiscovery.h"

// Finds a published service and connects to it, at the first of its addresses that answers. The time limit is the
// owner's. Lives on its queue.
class ServiceDialer {
public:
    ServiceDialer(std::shared_ptr<Queue> queue, std::shared_ptr<Network> network, Network::Connected done);

    Result<void> dial(ServiceDiscovery& discovery, const ServiceInstance& service);

private:
    void resolved(const Result<ResolvedService>& service);
    void finish(Result<NetworkConnection> connection);

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<Network> network_;
    Network::Connected done_;
    Subscription resolving_;
    std::map<NetworkAddress, Subscription> attempts_;
    std::size_t failures_ = 0;
};
