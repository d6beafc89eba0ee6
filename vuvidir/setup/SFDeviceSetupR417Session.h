#pragma once

#include "vuvidir/setup/SFDeviceSetupSession.h"

struct FactInfo;

// The keys of `preAuthResponse`.
inline constexpr std::string_view kSFPreAuthSerialNumber = "dsn", kSFPreAuthModel = "mdN",
                                  kSFPreAuthWiFiAddress = "wifiMA";

enum SFStereoRole : int { SFStereoRoleNone = 1, SFStereoRoleLeft = 2, SFStereoRoleRight = 3 };

inline constexpr std::int32_t SFHallonetTestStateFailed = 3;  // the speaker has no peer-to-peer link

// Sets up a speaker. The answers of each prompt stand below its handler.
class SFDeviceSetupR417Session final : public SFDeviceSetupHomeSession {
public:
    SFDeviceSetupR417Session();

    Dictionary additionalMetrics;  // these two go to the log
    std::uint64_t testFlags = 0;
    bool touchRemoteEnabled = false;
    void setLiveOn(bool liveOn);  // until the settings are agreed to

    void preflight();  // takes no session and calls no handler

    // With this, as it stands at activate(), the session stops after "PreAuthFinish" and calls the handler. A second
    // activate() goes on, also one that comes before the stop.
    bool pauseAfterPreAuth = false;
    Task preAuthHandler;

    // What the session has learnt. All stay readable after its end, and after invalidate().
    Dictionary preAuthResponse() const;  // empty until "PreAuthFinish"
    std::int32_t hallonetTestState() const;
    const std::string& selectedVexaLanguage() const;  // a code; empty: the voice assistant was declined
    std::uint8_t stereoCounterpartColor() const;      // 0: none, or not known

    // While the code is asked for. Each completion comes once, also when nothing could be spoken. The speaker chooses
    // its own words: nothing about the user, not even the language, travels before the code is proven.
    void speakPasscodeWithInstructions(const std::string& instructions, const std::string& languageCode,
                                       Task completion);
    void speakPasscodeWithLanguageCode(const std::string& languageCode, Task completion);
    void playAudioPasscodeAgain();  // a moment later the prompt comes again
    void skipAudioPasscode();       // no prompt follows; the spoken code can be tried at once

    Task promptForTrovelSignInHandler;
    void skipTrovelSignIn();
    Task promptForHomeNimbrelHandler;
    void homeNimbrelEnable();
    Task promptForLocationEnableHandler;
    void locationEnable(bool enable);
    Task promptForVexaEnableHandler;
    void vexaEnable();
    Task promptToInstallHomeAppHandler;  // comes again when the app could not be restored
    void homeAppInstallChoice(bool install);

    std::function<void(const std::vector<SFHomeAccessory>&)> promptForStereoMultipleHandler;
    void stereoMultiplePicked(const SFHomeAccessory& counterpart);
    Task promptForStereoRoleHandler;
    void stereoRolePicked(int role);  // see SFStereoRole

    std::function<void(const std::vector<std::string>& names, const std::string& preferred)>
        promptForVexaLanguageHandler;
    void vexaLanguagePicked(std::int64_t row);  // -1: no voice assistant
    Task promptForPersonalRequestsHandler;
    void personalRequestsEnabled(bool enabled);
    Task promptForTermsHandler;
    void termsAgreed();
    // The store's is empty while nobody is signed in there.
    std::function<void(const std::string& nimbrelUserID, const std::string& trovelUserID)> promptToShareSettingsHandler;
    void shareSettingsAgreed();
    std::function<void(const std::string& deviceGUID, const std::string& serialNumber)> promptForMelodryHandler;
    void melodryNext();

private:
    Task willStart() override;
    void ask(setup::Question question) override;
    bool answer(setup::Question question);
    void turnOn(setup::Question question, const FactInfo& fact);
};
