#include "Daemon/core/streams/ServiceDialer.h"

namespace {
constexpr std::size_t addressesMax = 16;
}

ServiceDialer::ServiceDialer(std::shared_ptr<Queue> queue, std::shared_ptr<Network> network, Network::Connected done)
    : queue_(std::move(queue)), network_(std::move(network)), done_(std::move(done)) {}

Result<void> ServiceDialer::dial(ServiceDiscovery& discovery, const ServiceInstance& service) {
    resolving_ = TRY(discovery.resolve(service, allInterfaces, [this](const auto& found) { resolved(found); }));
    return {};
}

// The service is found once on each interface, so further addresses may come while the first are tried.
void ServiceDialer::resolved(const Result<ResolvedService>& service) {
    if (!service) return finish(service.error());
    std::vector<NetworkAddress> addresses = service->addresses;
    if (addresses.empty()) addresses.push_back({service->hostName, service->port});
    for (const NetworkAddress& address : addresses) {
        if (attempts_.contains(address) || attempts_.size() >= addressesMax) continue;
        attempts_[address] = network_->connect(address, {}, queue_, [this](Result<NetworkConnection> connection) {
            if (connection || ++failures_ == attempts_.size()) finish(std::move(connection));
        });
    }
}

void ServiceDialer::finish(Result<NetworkConnection> connection) {
    const Network::Connected done = std::move(done_);
    resolving_.cancel();
    attempts_.clear();
    done(std::move(connection));
}
