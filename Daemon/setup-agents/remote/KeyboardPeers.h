#pragma once

#include "Daemon/nearby/SDNearbyAgent.h"

// Who may be typed on, and who may type here.
struct KeyboardPeers {
    bool cloudPairedOnly = false;

    bool accepts(const SFDevice& peer) const {
        return SDNearbyAgent::sharedNearbyAgent()->qdnBluetoothDeviceIDsForSharing().contains(peer.identifier) ||
               (!cloudPairedOnly && peer.systemPairState >= SFDevice::pairStatePaired);
    }
};
