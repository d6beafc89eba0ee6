#pragma once

#include "vuvidir/SFSession.h"

inline constexpr std::size_t SFProfileSizeMax = 1 << 20;

// Manages a TV box or speaker that is set up already. Set the peer, then activate. Needs kSFEntitlementSession.
class SFSystemSession final : public SFNearbyClient {
public:
    SFDevice peerDevice;  // only its identifier counts

    void activate();

    // After activate(), one at a time. Completes once: without an error when the peer has kept all the bytes.
    void installProfileWithData(Bytes profile, Completion completion);

private:
    void sendPiece(std::size_t offset);
    void complete(const Error& error);
    void stopped() override { session_.invalidate(); }

    SFSession session_;
    Error failure_;  // of the session
    Bytes profile_;
    std::optional<Completion> installed_;  // while one is sent
};
