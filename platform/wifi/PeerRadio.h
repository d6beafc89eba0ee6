#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Result.h"
#include "platform/wifi/Ranging.h"

namespace wifi {

// The device's peer-to-peer link, of which it has one at a time, and the ranging over it. Lives on its queue, where
// the handlers come, never inside a call. Errors are POSIX codes.
class PeerRadio {
public:
    using Network = std::uint64_t;
    static constexpr Network noNetwork = 0;

    struct LinkHandlers {
        // Once: when the peer has started too and is near, or when this side loses its Wi-Fi.
        std::function<void(Network, int error)> started;
        std::function<void(int error)> lost;  // once, after a start without an error
    };

    using RangingCompletion = std::function<void(Result<RangingResults>)>;

    static std::unique_ptr<PeerRadio> make(std::shared_ptr<Queue> queue);
    virtual ~PeerRadio() = default;

    // These answer 0, or why they refuse. A stop also ends a start that is not answered yet, and a measurement.
    virtual int ZPLKDeviceStartNetwork(const Dictionary& linkInfo, LinkHandlers handlers) = 0;
    virtual int ZPLKDeviceStopNetwork(Network network, std::function<void(int error)> stopped) = 0;

    // Only a peer that has the same key gets a distance. Without one the completion has an error after the time-out.
    virtual void startAnsweringPeers(const RangingPeer& peer) = 0;
    virtual void stopAnsweringPeers() = 0;
    virtual void measurePeers(const RangingPeer& peer, Duration timeout, RangingCompletion completion) = 0;
};

}  // namespace wifi
