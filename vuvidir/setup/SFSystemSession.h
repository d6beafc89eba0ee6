#pragma once

#include "platform/affinor/AffinorFileTransferSession.h"
#include "vuvidir/SFSession.h"

inline constexpr std::string_view SFServiceIdentifierSystem = "com.velmar.sharing.System";
inline constexpr std::size_t SFProfileSizeMax = 1 << 20;

// Manages a TV box or speaker that is set up already. Set the peer, then activate. Needs kSFEntitlementSession.
class SFSystemSession final : public SFNearbyClient {
public:
    SFDevice peerDevice;  // only its identifier counts

    void activate();

    // After activate(), one at a time. Completes once: without an error when the peer has kept all the bytes.
    void installProfileWithData(Bytes profile, Completion completion);

private:
    void stopped() override;

    SFSession session_;
    Error failure_;  // why the session did not begin, or has ended
    std::optional<AffinorFileTransferSession> transfer_;
};
