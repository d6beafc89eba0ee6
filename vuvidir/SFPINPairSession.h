#pragma once

#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"

// Pairs two devices for good by four digits that the server end shows and the client end types. Needs
// kSFEntitlementSession. Two that are paired already need no PIN.
class SFPINPairSession final : public SFNearbyClient {
public:
    static constexpr std::string_view sessionKey = "sid";  // the header field of a request: a Uuid, new for each try

    // Once, and last. kSFStatusPeerCancelled: the other end has given up.
    Completion completionHandler;

    // The client end
    SFDevice peerDevice;  // only its identifier counts
    std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPINHandler;  // see SFPINFlags
    void clientTryPIN(std::string pin) { session_.tryPIN(std::move(pin)); }

    // The server end: one at a time on a service with SFServiceIdentifierPINPair, and on its queue. While it runs, the
    // service's PIN policy and its handlers for secured and ended sessions are this object's.
    std::shared_ptr<SFService> sfService;
    std::function<void(std::uint32_t flags, const std::string& pin)> showPINHandler;
    Task hidePINHandler;  // before the completion
    void handleServerRequest(const SFRequestMessage& request);

    ~SFPINPairSession() override { stopped(); }
    void activate();

private:
    void activateClient();
    void showPIN();
    void complete(const Error& error);
    void completeIfPaired(const SFSessionInfo& session);
    void stopped() override;

    SFSession session_;
    std::uint64_t servedSession_ = 0;
    bool showsPIN_ = false, completed_ = false;
};
