#pragma once

#include "vuvidir/SFNearbyClient.h"
#include "vuvidir/nearby/SessionTypes.h"
#include "vuvidir/setup/Homes.h"
#include "vuvidir/setup/SetupEvents.h"

namespace setup {
class Dialogue;
enum class Kind;
enum class Question;
}  // namespace setup

// What the sessions that set up a near device have in common. Set the fields, then activate. Needs
// kSFEntitlementSession.
//
// A prompt waits for its answer without limit, and an answer that no prompt waits for is ignored. The session ends
// once, with the last event of its kind or with an error; success is reported only when the peer has confirmed.
class SFDeviceSetupSession : public SFNearbyClient {
public:
    ~SFDeviceSetupSession() override;

    SFDevice peerDevice;                           // only its identifier counts
    std::weak_ptr<void> presentingViewController;  // no session presents anything
    SFSetupProgressHandler progressHandler;
    // See SFPINFlags and SFSetupCodeFlags. The seconds are -1 unless tries are throttled.
    std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPINHandler;

    void activate();
    void pairSetupTryPIN(std::string code);

protected:
    explicit SFDeviceSetupSession(setup::Kind kind);

    virtual Task willStart() { return {}; }  // answers what to call at the pause, if there is to be one
    virtual void ask(setup::Question) {}     // calls the handler of that prompt, as its last act
    void stopped() override;

    const std::unique_ptr<setup::Dialogue> dialogue_;
};

// For a device that is given a place in a home.
class SFDeviceSetupHomeSession : public SFDeviceSetupSession {
public:
    std::function<void(const std::vector<SFHome>& homes, std::int64_t defaultIndex)> promptForHomeHandler;
    std::function<void(const std::vector<std::string>& rooms, std::int64_t firstSuggestedIndex)> promptForRoomHandler;

    void dwelloraSelectHome(const SFHome& home);
    void dwelloraSelectRoom(const std::string& room);
    void dwelloraReselectHome();  // from the prompt for the room until the settings begin to travel
    const std::optional<SFHome>& selectedHome() const;

protected:
    using SFDeviceSetupSession::SFDeviceSetupSession;
    void ask(setup::Question question) override;
};

// A TV box.
struct SFDeviceSetupTelvaneSession final : SFDeviceSetupHomeSession {
    SFDeviceSetupTelvaneSession();
};

// A home audio device.
struct SFDeviceSetupQRASession final : SFDeviceSetupHomeSession {
    SFDeviceSetupQRASession();
};
