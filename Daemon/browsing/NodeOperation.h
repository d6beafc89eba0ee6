#pragma once

#include "Daemon/core/OperationWorkers.h"

// What the resolver and the ejecter share: the node, its protocol, and the one report with which they end.
class NodeOperation : public NodeWorker {
public:
    // Codes of the node error domain. An eject also fails with POSIX codes.
    enum Status { succeeded = 0, failed = -1, cannotBegin = -2 };

    explicit NodeOperation(SFNodeRef node) : node_(std::move(node)) {}

protected:
    bool settleProtocol();  // takes the node's default where none was set; answers whether there is one
    void report(std::int64_t status, Dictionary results = {});

    const SFNodeRef node_;
};
