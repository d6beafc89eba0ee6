#include "vuvidir/setup/SFDeviceSetupR417Session.h"

#include <algorithm>

#include "platform/apps/AppInstalls.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Locale.h"
#include "vuvidir/setup/Dialogue.h"
#include "vuvidir/setup/SetupFacts.h"
#include "vuvidir/setup/SetupSessionLog.h"

using setup::Question;

namespace {

constexpr Duration speakingTime = 2s;

constexpr const char* assistantLanguages[] = {"en-AU", "en-GB", "en-US"};

std::string usualAssistantLanguage() {
    std::string own = Facts().get(facts::language);
    std::ranges::replace(own, '_', '-');
    return std::ranges::count(assistantLanguages, own) > 0 ? own : "en-US";
}

std::vector<std::string> assistantLanguageNames() {
    std::vector<std::string> names;
    for (const char* code : assistantLanguages) names.push_back(ui::Locale(code).englishName());
    return names;
}

}  // namespace

SFDeviceSetupR417Session::SFDeviceSetupR417Session() : SFDeviceSetupHomeSession(setup::Kind::speaker) {
    dialogue_->draft.settings.language = usualAssistantLanguage();
}

void SFDeviceSetupR417Session::setLiveOn(bool liveOn) { dialogue_->draft.settings.liveOn = liveOn; }

void SFDeviceSetupR417Session::preflight() { setupSessionLog.debug("Preflight for %@", peerDevice.identifier); }

Task SFDeviceSetupR417Session::willStart() {
    setupSessionLog.info("Speaker setup, test flags 0x%llx, %{public}@", testFlags, additionalMetrics);
    dialogue_->draft.settings.touchRemote = touchRemoteEnabled;
    return pauseAfterPreAuth ? [this] { tell(preAuthHandler); } : Task();
}

Dictionary SFDeviceSetupR417Session::preAuthResponse() const {
    const setup::Report::Label& label = dialogue_->draft.peer.label;
    Dictionary response;
    for (const auto& [key, text] : {std::pair{kSFPreAuthSerialNumber, label.serialNumber},
                                    {kSFPreAuthModel, label.model},
                                    {kSFPreAuthWiFiAddress, label.wifiAddress}})
        if (!text.empty()) response[key] = text;
    return response;
}

std::int32_t SFDeviceSetupR417Session::hallonetTestState() const {
    return dialogue_->draft.peer.lacksPeerToPeer ? SFHallonetTestStateFailed : 0;
}

const std::string& SFDeviceSetupR417Session::selectedVexaLanguage() const { return dialogue_->draft.settings.language; }

std::uint8_t SFDeviceSetupR417Session::stereoCounterpartColor() const {
    return dialogue_->draft.counterpart.value_or(SFHomeAccessory()).colorCode;
}

void SFDeviceSetupR417Session::speakPasscodeWithInstructions(const std::string&, const std::string& languageCode,
                                                             Task completion) {
    speakPasscodeWithLanguageCode(languageCode, std::move(completion));
}

void SFDeviceSetupR417Session::speakPasscodeWithLanguageCode(const std::string&, Task completion) {
    if (invalidated()) return;
    dialogue_->speakCode();
    dispatchQueue->after(speakingTime, guard([this, completion] { tell(completion); }));
}

void SFDeviceSetupR417Session::playAudioPasscodeAgain() { dialogue_->promptAgain(SFPINFlagAudio); }

void SFDeviceSetupR417Session::skipAudioPasscode() { dialogue_->decline(SFPINFlagAudio); }

void SFDeviceSetupR417Session::ask(Question question) {
    const setup::Draft& draft = dialogue_->draft;
    switch (question) {
        case Question::storeAccount: return void(tell(promptForTrovelSignInHandler));
        case Question::homeCloud: return void(tell(promptForHomeNimbrelHandler));
        case Question::location: return void(tell(promptForLocationEnableHandler));
        case Question::voiceAssistant: return void(tell(promptForVexaEnableHandler));
        case Question::homeApp: return void(tell(promptToInstallHomeAppHandler));
        case Question::stereoCounterpart:
            return void(tell(promptForStereoMultipleHandler, std::vector(draft.roomMates)));
        case Question::stereoRole: return void(tell(promptForStereoRoleHandler));
        case Question::language:
            return void(
                tell(promptForVexaLanguageHandler, assistantLanguageNames(), ui::Locale::current().englishName()));
        case Question::personalRequests: return void(tell(promptForPersonalRequestsHandler));
        case Question::terms: return void(tell(promptForTermsHandler));
        case Question::shareSettings: {
            const std::string account = Facts().get(facts::accountName);
            return void(tell(promptToShareSettingsHandler, account, Facts().get(facts::storeAccount) ? account : ""));
        }
        case Question::musicOffer:
            return void(tell(promptForMelodryHandler, std::string(draft.peer.guid),
                             std::string(draft.peer.label.serialNumber)));
        default: return SFDeviceSetupHomeSession::ask(question);
    }
}

// False: nothing waited for that answer.
bool SFDeviceSetupR417Session::answer(Question question) {
    if (!dialogue_->takeAnswer(question)) return false;
    dialogue_->goOn();
    return true;
}

void SFDeviceSetupR417Session::turnOn(Question question, const FactInfo& fact) {
    if (!dialogue_->takeAnswer(question)) return;
    if (const Error error = Facts().set(fact, true).error())
        setupSessionLog.error("### Turning on %{public}s failed: %@", fact.name, error);
    dialogue_->askAgainIfItApplies();
}

void SFDeviceSetupR417Session::skipTrovelSignIn() { answer(Question::storeAccount); }

void SFDeviceSetupR417Session::homeNimbrelEnable() { turnOn(Question::homeCloud, facts::homeCloud); }

void SFDeviceSetupR417Session::locationEnable(bool enable) {
    enable ? turnOn(Question::location, facts::locationServices) : void(answer(Question::location));
}

void SFDeviceSetupR417Session::vexaEnable() { turnOn(Question::voiceAssistant, facts::voiceAssistant); }

void SFDeviceSetupR417Session::homeAppInstallChoice(bool install) {
    if (!install) return void(answer(Question::homeApp));
    if (!dialogue_->takeAnswer(Question::homeApp)) return;
    const Task lookAgain = guard([this] { dialogue_->askAgainIfItApplies(); });
    restoreSystemApp(setup::homeAppIdentifier, [queue = dispatchQueue, lookAgain](const Error& error) {
        if (error) setupSessionLog.error("### Restoring the home app failed: %@", error);
        queue->async(lookAgain);
    });
}

void SFDeviceSetupR417Session::stereoMultiplePicked(const SFHomeAccessory& counterpart) {
    setup::Draft& draft = dialogue_->draft;
    if (std::ranges::count(draft.roomMates, counterpart) > 0 && answer(Question::stereoCounterpart))
        draft.counterpart = counterpart;
}

void SFDeviceSetupR417Session::stereoRolePicked(int role) {
    if (role < SFStereoRoleNone || role > SFStereoRoleRight || !answer(Question::stereoRole)) return;
    setup::Draft& draft = dialogue_->draft;
    if (role == SFStereoRoleNone) return draft.counterpart.reset();
    draft.settings.stereo = role == SFStereoRoleLeft ? "left" : "right";
    draft.settings.counterpart = draft.counterpart->uniqueIdentifier.text();
}

void SFDeviceSetupR417Session::vexaLanguagePicked(std::int64_t row) {
    if (row >= -1 && row < std::ssize(assistantLanguages) && answer(Question::language))
        dialogue_->draft.settings.language = row < 0 ? "" : assistantLanguages[row];
}

void SFDeviceSetupR417Session::personalRequestsEnabled(bool enabled) {
    if (answer(Question::personalRequests)) dialogue_->draft.settings.personalRequests = enabled;
}

void SFDeviceSetupR417Session::termsAgreed() { answer(Question::terms); }

void SFDeviceSetupR417Session::shareSettingsAgreed() { answer(Question::shareSettings); }

void SFDeviceSetupR417Session::melodryNext() { answer(Question::musicOffer); }
