#pragma once

#include "Daemon/browsing/NodeOperation.h"
#include "Daemon/flicket/peers/SDHallonetResolver.h"

// The worker of a resolver operation: finds the address of a server's node, writes it into the node, and reports once.
// It mounts nothing.
class SDNetworkResolver final : public NodeOperation {
public:
    using NodeOperation::NodeOperation;

    int start() override;
    void stop() override;

private:
    void resolve(const ServiceInstance& service, std::string path);
    void hallonetResolverDidChange(const SDHallonetResolver& resolver);
    void notifyClientAboutResolve(Status status);

    std::optional<SDHallonetResolver> resolver_;
    Lifetime lifetime_;
};
