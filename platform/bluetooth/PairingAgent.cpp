/*
 * Pairs with peers by challenge and response over their links and reports to the delegate.
 * pairPeer() asks for it; a request from the peer brings a challenge, respondToPairingRequest()
 * takes the key, and the answer proves that key and sets a challenge in return. Only a matching
 * proof in the paired step puts the peer into PairedThings. attempts_ holds one attempt per peer
 * between these steps.
 */
#include "platform/bluetooth/PairingAgent.h"

#include "platform/bluetooth/CentralManager.h"
#include "platform/crypto/Ciphers.h"
#include "platform/log/Log.h"

namespace bluetooth {

using Step = PeripheralPacket::Step;

namespace {
constexpr Log pairingAgentLog{"bluetooth"};
}

std::vector<PeripheralRef> PairingAgent::retrievePairedPeers() {
    std::vector<PeripheralRef> peers;
    for (const PairedThing& thing : PairedThings().all())
        peers.push_back(central_.know(thing.identifier, thing.address));
    return peers;
}

void PairingAgent::setOOBPairingEnabled(bool enabled, const Peripheral& peer) {
    if (enabled)
        outOfBand_.insert(peer.identifier);
    else
        outOfBand_.erase(peer.identifier);
}

void PairingAgent::pairPeer(const PeripheralRef& peer) {
    // Entered before the check, since fail() reports only a peer that has an attempt.
    attempts_[peer->identifier] = {};
    if (peer->state() != Peripheral::connected) return fail(peer, posixError(posix::notConnected));
    const auto type = outOfBand_.contains(peer->identifier) ? PairingType::outOfBand : PairingType::passkeyEntry;
    peer->link_->send(PeripheralPacket{Step::pair, type}.encode());
}

void PairingAgent::respondToPairingRequest(const PeripheralRef& peer, std::optional<PairingKey> key) {
    const auto attempt = attempts_.find(peer->identifier);
    // A challenge is there only between the request and the answer, so a response that comes too
    // early or a second time does nothing.
    if (attempt == attempts_.end() || !attempt->second.challenge || !peer->link_) return;
    if (!key) {
        peer->link_->send(PeripheralPacket{Step::refused}.encode());
        return fail(peer, posixError(posix::cancelled));
    }
    const PeripheralPacket answer{.step = Step::answer,
                                  .challenge = Device::current().random.bytes(16),
                                  .proof = PeripheralPacket::proofOf(*key, Step::answer, *attempt->second.challenge)};
    // Replaces the attempt, which drops the peer's challenge and notes the proof that the peer
    // must give for the new one.
    attempt->second = {.expectedProof = PeripheralPacket::proofOf(*key, Step::paired, answer.challenge)};
    peer->link_->send(answer.encode());
}

void PairingAgent::unpairPeer(const PeripheralRef& peer) {
    // If the list cannot be changed, the peer is neither told nor disconnected, and the delegate
    // hears nothing.
    if (const Error error = PairedThings().remove(peer->identifier).error())
        return pairingAgentLog.error("Cannot unpair: %{public}@", error);
    if (peer->link_) {
        peer->link_->send(PeripheralPacket{Step::unpair}.encode());
        peer->link_->close();
    }
    tell([peer](PairingAgentDelegate& to) { to.peerDidUnpair(peer); });
}

void PairingAgent::received(const PeripheralRef& peer, const PeripheralPacket& packet) {
    if (packet.step == Step::request) {
        attempts_[peer->identifier] = {.challenge = packet.challenge};
        tell([peer, type = packet.type](PairingAgentDelegate& to) { to.peerDidRequestPairing(peer, type); });
    } else if (const auto attempt = attempts_.find(peer->identifier); attempt != attempts_.end()) {
        // Any step but paired ends the attempt here, a refusal included. Packets from a peer
        // without an attempt are ignored.
        if (const Error error = complete(*peer, attempt->second, packet).error()) return fail(peer, error);
        attempts_.erase(attempt);
        tell([peer](PairingAgentDelegate& to) { to.peerDidCompletePairing(peer); });
    }
}

Result<void> PairingAgent::complete(Peripheral& peer, const Attempt& attempt, const PeripheralPacket& packet) {
    // The comparison takes the same time wherever the bytes differ, so its duration tells nothing
    // of the expected proof.
    if (packet.step != Step::paired || !attempt.expectedProof ||
        !ciphers::equalInConstantTime(packet.proof, *attempt.expectedProof))
        return posixError(posix::accessDenied, "the keys differ");
    return PairedThings().add({.identifier = peer.identifier,
                               .name = packet.name,
                               .address = peer.address,
                               .productIdentifier = packet.productID,
                               .tags = {peer.tags_.begin(), peer.tags_.end()}});
}

void PairingAgent::fail(const PeripheralRef& peer, const Error& error) {
    if (attempts_.erase(peer->identifier))
        tell([peer, error](PairingAgentDelegate& to) { to.peerDidFailToCompletePairing(peer, error); });
}

void PairingAgent::tell(std::function<void(PairingAgentDelegate&)> event) {
    // Posted, so the delegate does not run inside a call to the agent. It is looked up only when
    // the event runs, so one that is set or cleared meanwhile counts.
    central_.queue_->async(lifetime_.guard([this, event = std::move(event)] {
        if (delegate) event(*delegate);
    }));
}

}  // namespace bluetooth
