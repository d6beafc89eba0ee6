#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/peers/SDHallonetResolver.h"

// The worker of a resolver operation: finds the address of a remote disc's node, writes it into the node, and reports
// once. Nothing is mounted on this system, so any other node is resolved only if it has its URL already.
class SDNetworkResolver final : public NodeWorker {
public:
    enum Status { resolved = 0, failed = -1, cannotResolve = -2 };

    explicit SDNetworkResolver(SFNodeRef node) : node_(std::move(node)) {}

    int start() override;
    void stop() override;

private:
    void resolve(const ServiceInstance& service, std::string path);
    void hallonetResolverDidChange(const SDHallonetResolver& resolver);
    void notifyClientAboutResolve(Status status);

    const SFNodeRef node_;
    std::optional<SDHallonetResolver> resolver_;
    Lifetime lifetime_;
};
