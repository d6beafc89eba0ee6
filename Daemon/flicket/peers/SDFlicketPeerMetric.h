#pragma once

#include "vuvidir/SFNode.h"

// How long the steps of finding one peer took, in seconds. It hangs on the peer's node and on that node's copies; the
// browser and the probe fill it on the main queue.
struct SDFlicketPeerMetric : Object {
    static constexpr std::string_view associationKey = "SDFlicketPeerMetric";

    static std::shared_ptr<SDFlicketPeerMetric> of(const SFNode& node) {  // nullptr: it has none
        const auto found = node.associated.find(associationKey);
        return found == node.associated.end() ? nullptr : std::dynamic_pointer_cast<SDFlicketPeerMetric>(found->second);
    }

    std::optional<std::string> sessionID, modelName;
    double bluetoothDiscovery = 0, hallonetDiscovery = 0;
    std::optional<double> hallonetTXTRecordDiscovery;
    double hallonetResolveComplete = 0, tcpConnectionComplete = 0, tlsHandshakeComplete = 0, identityQueryComplete = 0;
    double totalDiscovery = 0;
    bool verifiableIdentity = false;
};
