#pragma once

#include <map>

#include "platform/bluetooth/Peripheral.h"
#include "platform/bluetooth/PeripheralPackets.h"

namespace bluetooth {

class CentralManager;

// Called on the central manager's queue, never inside a call; it may destroy the manager.
class PairingAgentDelegate {
public:
    virtual void peerDidRequestPairing(const PeripheralRef& peer, PairingType type) = 0;
    virtual void peerDidCompletePairing(const PeripheralRef& peer) = 0;
    virtual void peerDidFailToCompletePairing(const PeripheralRef& peer, const Error& error) = 0;
    virtual void peerDidUnpair(const PeripheralRef& peer) = 0;

protected:
    ~PairingAgentDelegate() = default;
};

// Pairs connected peripherals, and keeps the outcome in the device's list of paired things. Part of a CentralManager.
class PairingAgent {
public:
    explicit PairingAgent(CentralManager& central) : central_(central) {}

    PairingAgentDelegate* delegate = nullptr;

    std::vector<PeripheralRef> retrievePairedPeers();
    bool isPeerPaired(const Peripheral& peer) const { return PairedThings().find(peer.identifier).has_value(); }
    void setOOBPairingEnabled(bool enabled, const Peripheral& peer);

    void pairPeer(const PeripheralRef& peer);  // it then requests the pairing
    // Without a key the request is refused. Only an open request is answered.
    void respondToPairingRequest(const PeripheralRef& peer, std::optional<PairingKey> key);
    void unpairPeer(const PeripheralRef& peer);  // also disconnects it

private:
    friend class CentralManager;

    struct Attempt {
        std::optional<Bytes> challenge;  // the peer's, while its request is open
        std::optional<Bytes> expectedProof;
    };

    void received(const PeripheralRef& peer, const PeripheralPacket& packet);
    Result<void> complete(Peripheral& peer, const Attempt& attempt, const PeripheralPacket& packet);
    void fail(const PeripheralRef& peer, const Error& error);  // if it is being paired
    void tell(std::function<void(PairingAgentDelegate&)> event);

    CentralManager& central_;
    std::set<Uuid> outOfBand_;
    std::map<Uuid, Attempt> attempts_;
    Lifetime lifetime_;
};

}  // namespace bluetooth
