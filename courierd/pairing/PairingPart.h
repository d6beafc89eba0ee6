/*
 * Declares the part of the daemon that owns the pairing book, the one attempt that may run, and
 * the links to programs and peers.
 */
#pragma once

#include "courierd/Part.h"
#include "courierd/pairing/PairingAttempt.h"
#include "platform/kondu/Listener.h"
#include "platform/pairing/PairingControl.h"
#include "platform/queues/Backoff.h"

namespace courierd {

// Keeps the pairing registry: does what the device's programs ask, and follows what its peers have done meanwhile.
class PairingPart final : public Part {
public:
    static Result<std::unique_ptr<Part>> open(Context& context);
    PairingPart(Context& context, pairing::Registry stored);

    // An ended pairing keeps the part needed until its peer is known to have heard of the end.
    bool isNeeded() const override { return attempt_ || !book_.registry().ended.empty(); }
    void peersChanged() override;

private:
    class Requests;

    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void pair(pairing::Attempt::Role role, const Uuid& code, Duration configureTime, pairing::Control::Done done);
    void announce();
    void catchUp();
    void state();
    void follow(const ether::pairings::PeerState& peer);

    Context& context_;
    // Stands before book_, whose constructor may already fail to write and then calls on this.
    Backoff again_;
    pairing::Book book_;
    ether::Client client_;
    std::unique_ptr<pairing::Attempt> attempt_;
    std::weak_ptr<kondu::Connection> attemptOwner_;
    const std::shared_ptr<kondu::Listener> listener_;
    // Declared last, so it is destroyed first, before the members that the guarded handlers use.
    Lifetime lifetime_;
};

}  // namespace courierd
