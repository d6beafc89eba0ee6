#pragma once

#include "vuvidir/SFSessionEndpoint.h"

// A conversation with a service of a near device. Needs kSFEntitlementSession. It begins proven with an own or paired
// device, with one that was paired by PIN, and with a contact that is asked for; else it is plain until pairSetup().
//
// Once it has begun, the error handler hears once of any end but invalidate(): kSFStatusEnded when the service's owner
// has ended it in order.
class SFSession final : public SFSessionEndpoint {
public:
    enum class StayPaired { no, yes };

    SFDevice peerDevice;  // only its identifier counts
    std::string serviceIdentifier;
    std::string contactIdentifier;  // if set, the session begins only when the peer has proved to be that contact

    std::function<void(std::uint32_t flags, int throttleSeconds)> promptForPINHandler;  // see SFPINFlags

    // Fails with kSFStatusUnreachable after 10 s, kSFStatusNotFound without such a service, kSFStatusNoResources when
    // that is full, and kSFStatusNotProven.
    void activateWithCompletion(Completion completion);

    const SFSessionInfo& info() const { return info_; }  // from the activation's completion on

    // Has the service show its PIN, and prompts until it is right. A session that is proven already needs none. The
    // devices stay paired if the service's owner asks for that too. kSFStatusUnsupported: the service takes no PIN.
    void pairSetup(StayPaired stayPaired, Completion completion);
    void tryPIN(std::string pin);  // ignored unless a prompt waits for it

    void sendObject(Dictionary object, Completion done = {}) { sendObjectTo(0, std::move(object), std::move(done)); }
    void sendRequest(Dictionary header, Dictionary object, ObjectResponseHandler responded) {
        sendObjectRequestTo(0, std::move(header), std::move(object), std::move(responded));
    }
    using SFSessionEndpoint::sendRequest;

private:
    void interrupted() override;
    void sessionBegan(SFSessionInfo info) override;
    void sessionSecured(SFSessionInfo info) override { sessionBegan(std::move(info)); }
    void sessionEnded(std::uint64_t sessionID, Error error) override;
    void promptForPIN(std::uint32_t flags, int throttleSeconds) override;

    SFSessionInfo info_;
};
