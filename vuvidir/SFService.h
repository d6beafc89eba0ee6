#pragma once

#include "vuvidir/SFSessionEndpoint.h"

inline constexpr std::string_view SFServiceIdentifierControl = "com.velmar.sharing.Control";
inline constexpr std::string_view SFServiceIdentifierPINPair = "com.velmar.sharing.PINPair";

// Takes the sessions that peers open to one identifier, at most 16 at a time. Anybody near may: look at a session's
// proof before trusting it. Needs kSFEntitlementSession. After a restart of conveyd its sessions have ended with an
// error, and it comes back by itself.
//
// The error handler hears of each session that ends with an error, after the ended handler, and of settings that could
// not be applied.
class SFService final : public SFSessionEndpoint {
public:
    std::string identifier;  // held by one client at a time: kSFStatusInUse

    std::function<void(const SFSessionInfo&)> sessionStartedHandler;
    std::function<void(const SFSessionInfo&)> sessionSecuredHandler;  // it began plain, and the peer knew the PIN
    std::function<void(const SFSessionInfo&, Error)> sessionEndedHandler;
    std::function<void(const std::string& pin)> showPINHandler;
    Task hidePINHandler;

    // These two also while it runs.
    void setAction(Dictionary fields);                     // advertises them (AdvertisementFields.h); empty: nothing
    void setPINPolicy(std::optional<SFPINPolicy> policy);  // without one no PIN proves anybody

    void activateWithCompletion(Completion completion);

    std::optional<SFSessionInfo> session(std::uint64_t sessionID) const;  // while it runs
    void endSession(std::uint64_t sessionID, std::int32_t status = 0);

    // With session 0 the object goes to all that are proven.
    void sendObject(std::uint64_t sessionID, Dictionary object, Completion done = {}) {
        sendObjectTo(sessionID, std::move(object), std::move(done));
    }
    void sendRequest(std::uint64_t sessionID, Dictionary header, Dictionary object, ObjectResponseHandler responded) {
        sendObjectRequestTo(sessionID, std::move(header), std::move(object), std::move(responded));
    }
    using SFSessionEndpoint::sendRequest;

private:
    void update();
    SFSessionRequests::Done reportingFailure();
    void interrupted() override;

    void sessionBegan(SFSessionInfo info) override;
    void sessionSecured(SFSessionInfo info) override;
    void sessionEnded(std::uint64_t sessionID, Error error) override { end(sessionID, error); }
    bool end(std::uint64_t sessionID, const Error& error);
    void showPIN(std::string pin) override;
    void hidePIN() override;

    SFServiceSettings settings_;
    bool showsPIN_ = false;
};
