#pragma once

#include "Daemon/browsing/NodeOperation.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

// The worker of an ejecter operation: unmounts the volumes of a server, or one share, and reports once when all were
// tried. The node is the client's word, so only what the mount table lists as a network volume is touched.
class SDNetworkEjecter final : public NodeOperation {
public:
    using NodeOperation::NodeOperation;

    int start() override;
    void stop() override;  // a volume that is being unmounted still goes, but no further one

private:
    void eject();
    std::optional<std::vector<Path>> mountPointsOfServer() const;  // nothing: they cannot be told just now
    void ejectMountPoints(std::vector<Path> mountPoints);
    void ejectNext();
    void ejectUncovered();
    void ejected(std::int64_t status);
    void notifyClientAboutEject(std::int64_t status);

    std::vector<Path> remaining_;  // the last is next
    int ejectedCount_ = 0, rounds_ = 0;
    std::int64_t firstFailure_ = succeeded;
    Lifetime lifetime_;
};
