#pragma once

#include "platform/kondu/Connection.h"
#include "vuvidir/Queues.h"
#include "vuvidir/kinhop/SFRemoteHotspot.h"

// Looks for the hotspots of the user's other devices for as long as it lives, also over restarts of conveyd, and asks
// for one. Lives on its queue, where the handlers come; they may destroy it.
class SFRemoteHotspotSession {
public:
    using Found = std::function<void(const std::vector<SFRemoteHotspotDevice>&)>;  // all so far
    using Failed = std::function<void(const Error&)>;                              // nothing follows

    SFRemoteHotspotSession(Found found, Failed failed, std::shared_ptr<Queue> queue = SFMainQueue());
    ~SFRemoteHotspotSession();

    void enableHotspotForDevice(SFRemoteHotspotDevice device, SFRemoteHotspotProtocol::InfoReply completion);

private:
    void connect();

    const Found found_;
    const Failed failed_;
    const std::shared_ptr<kondu::Connection> connection_;
    std::shared_ptr<SFRemoteHotspotProtocol> browser_;
    Lifetime lifetime_;
};
