#pragma once

#include "platform/crypto/SecureBytes.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"
#include "vuvidir/nearby/PinJudge.h"

inline constexpr std::string_view SFServiceIdentifierPasswordSharing = "com.velmar.sharing.PasswordSharing";

// What both ends of a share hold alike: the preference "pwsPassPhrase", or the usual one.
std::string SFPasswordSharingPassPhrase(const Device& device = Device::current());

enum class SFPasswordSharingEvent : std::int32_t {
    start = 10,
    final = 20,  // once, and last; a failure has its archived error under "eo"
    securityStart = 60,
    securityFinished = 70,
    passwordSending = 80,
    passwordSent = 82,  // the peer has the key, but has not yet said so
    passwordAccepted = 84,
};
std::string_view SFPasswordSharingEventName(SFPasswordSharingEvent event);  // "?" for a number without one

// Gives the key of a Wi-Fi network to a contact's device. Needs kSFEntitlementSession. The peer must prove by its
// account that it is that contact, and accept the pass phrase, which is prompted for as a PIN. Only then is the key
// looked up, and only that of a network which may still be shared.
class SFPasswordSharingSession final : public SFNearbyClient {
public:
    SFDevice peerDevice;                               // its identifier, contact and requested network count
    std::string deviceName, hashedEmail, hashedPhone;  // told to the peer
    SecureBytes hotspotPSK;                            // if set, it is sent in place of a known network's key

    std::function<void(SFPasswordSharingEvent, const Dictionary& info)> progressHandler;
    std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPINHandler;  // see SFPINFlags

    void activate();
    void tryPIN(std::string pin);  // ignored unless a prompt waits for it

private:
    void open();
    void knock(Dictionary request);
    Result<std::string> takeKey();
    void sendKey();
    bool report(SFPasswordSharingEvent event) { return tell(progressHandler, event, Dictionary()); }
    void finish(const Error& error);
    void stopped() override;

    SFSession session_;
    bool prompted_ = false, finished_ = false;
};

// The asking end; its owner advertises the need. It takes a key only in a session that accounts have proven, after the
// pass phrase, and only for its own network. Wrong pass phrases make it wait as wrong PINs do.
class SFPasswordSharingService final : public SFNearbyClient {
public:
    std::string network, passPhrase;

    // An error declines the key, and the granting end hears its code.
    std::function<Result<void>(const std::string& key, const std::string& granterName)> keyHandler;
    // A key was taken, and its sender has been told so or has gone. Only now should the need end: the granting device
    // takes an earlier end for a cancellation.
    Task finishedHandler;

    void activateWithCompletion(Completion completion);

private:
    struct Granter {
        std::string name;
        bool knowsPassPhrase = false;
        std::optional<std::int64_t> verdict;  // on its key; 0: taken
    };

    void receivedRequest(const SFSessionInfo& session, const Dictionary& header, const Dictionary& object,
                         const SFService::ObjectResponder& respond);
    Dictionary judge(Granter& granter, const Dictionary& request);
    void receivedKey(const SFSessionInfo& session, const Dictionary& object);
    void forget(std::uint64_t sessionID);
    void stopped() override { service_.invalidate(); }

    SFService service_;
    nearby::PinJudge judge_{Device::current(), std::make_shared<nearby::PinJudge::Tries>(), {}};
    std::map<std::uint64_t, Granter> granters_;  // by session
};
