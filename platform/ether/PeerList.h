#pragma once

#include "platform/ether/DirectoryMessages.h"
#include "platform/settings/Facts.h"

namespace ether {

// An own or paired device of this one.
struct KnownPeer : directory::Peer {
    bool own = false, paired = false;
    bool active = false;  // the active paired device
    std::string pairingID;

    bool operator==(const KnownPeer&) const = default;
    static void fields(auto& peer, auto field) {
        directory::Peer::fields(peer, field);
        field("own", peer.own);
        field("paired", peer.paired);
        field("active", peer.active);
        field("pairing", peer.pairingID);
    }
};

// What a device knows of its own and paired devices, in the order in which it learnt of them. courierd keeps it in
// files, so that any program can read it at once.
struct PeerList {
    static constexpr const char* changedName = "com.velmar.courier.devicesChanged";  // posted after a write

    std::vector<KnownPeer> peers;
    bool online = false;

    // Who is own follows the device's account as it is now. Near, local and online do not outlast a restart.
    static Result<PeerList> load(const Device& device);
    static PeerList read(const Device& device);  // empty when that fails
    Result<void> write(const Device& device) const;

    void keepOwnAndPaired(const Facts& facts);
    const KnownPeer* find(const DeviceID& device) const;
    bool operator==(const PeerList&) const = default;

    static void fields(auto& list, auto field) {
        field("peers", list.peers);
        field("online", list.online);
    }
};

}  // namespace ether
