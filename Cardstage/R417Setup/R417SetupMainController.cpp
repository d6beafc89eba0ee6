#include "Cardstage/R417Setup/R417SetupMainController.h"

#include <algorithm>

#include "Cardstage/common/CodePage.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/metrics/Metrics.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFTestFlags.h"
#include "vuvidir/SetupNames.h"

namespace {

constexpr Log r417SetupLog{"R417SetupViewController"};

constexpr std::uint64_t testFlagNoPeerToPeer = 0x80000000;

}  // namespace

ui::CardClasses speakerSetupCards() {
    return {ui::CardClasses::row<R417SetupMainController>("R417SetupMainController")};
}

R417SetupMainController::R417SetupMainController()
    : CSGBaseMainController({.log = r417SetupLog,
                             .pagebook = "R417Setup-r417",
                             .name = "R417Setup",
                             .animatesSwipedAway = true,
                             .ignoresFirstHomePress = true}) {}

void R417SetupMainController::configure(const PLSRemoteAlertConfigurationContext&) {
    const Defaults preferences(sharingPreferencesDomain);
    deviceColorCode = userInfo.get("colorCode", std::uint8_t{0});
    testMode = static_cast<R417TestMode>(testModeIn(userInfo, static_cast<int>(R417TestMode::enterpriseWiFi)));
    testFlags |= SFTestFlagsFromString(preferences.text("testParams").value_or(""));
    progressDetail = preferences.integer("saProgressDetail").value_or(0) != 0;
    kinweaveClient.activateWithCompletion([log = flow.log](const Error& error) {
        error ? log.fault("### Kinweave activate failed: %@", error) : log.info("Kinweave activate");
    });
    SFDevice peer;
    peer.identifier = deviceIdentifier.value_or(Uuid());
    peer.osVersion = userInfo.get("osVersion", std::uint8_t{0});
    _sessionInit(peer);
}

std::shared_ptr<CSGBaseViewController> R417SetupMainController::makeStartPage(ui::Page page) {
    return std::make_shared<StartPage>(std::move(page));
}

void R417SetupMainController::start() {
    usage_.viewDidAppear(userInfo);
    externalDismissal_ = dismissOnExternalRequest(*this);
    setupSession.preflight();
}

void R417SetupMainController::_handleHomeButtonPressed() {
    const auto top = vcNav ? std::dynamic_pointer_cast<CSGBaseViewController>(vcNav->topViewController()) : nullptr;
    top ? top->dismissWithType(CSGDismissReasonHomeButton) : dismiss(CSGDismissReasonHomeButton);
}

void R417SetupMainController::willDismiss(CSGDismissReason reason) { logUsageStart(reason); }

void R417SetupMainController::stop() {
    flow.log.info("Wake phrase is no longer bypassed");
    externalDismissal_.cancel();
    kinweaveClient.invalidate();
    sessionEnd();
}

bool R417SetupMainController::lacksPeerToPeer() const {
    return setupSession.hallonetTestState() == SFHallonetTestStateFailed || testFlags & testFlagNoPeerToPeer;
}

void R417SetupMainController::logUsageStart(std::int32_t action) {
    if (const auto written = usage_.start(action))
        flow.log.notice("R417Setup: Start, ID %@, RSSI %d, action %d, userMs %llu, badPIN %u", written->sid,
                        written->rssi, action, written->ms, badPINCount);
}

void R417SetupMainController::logUsageDone(std::int64_t status) {
    if (const auto written = usage_.done(status, {{"badPIN", badPINCount}, {"secured", sessionSecured_}}))
        flow.log.notice("R417Setup: Done, ID %@, RSSI %d, error %d, totalMs %llu, badPIN %u", written->sid,
                        written->rssi, status, written->ms, badPINCount);
}

void R417SetupMainController::showKeyboard() {
    if (!vcNav) return;
    if (const auto page = std::dynamic_pointer_cast<CodePage>(vcNav->topViewController())) page->showKeyboard();
}

void R417SetupMainController::_sessionInit(const SFDevice& peerDevice) {
    setupSession.additionalMetrics = {
        {"trigMs", metrics::milliseconds<std::uint32_t>(userInfo.get("triggerSecs", 0.0))}};
    setupSession.peerDevice = peerDevice;
    setupSession.testFlags = testFlags;
    setupSession.touchRemoteEnabled = true;
    setupSession.progressHandler =
        guard([this](std::uint32_t event, const Dictionary& info) { _sessionHandleProgress(event, info); });

    setupSession.promptForMelodryHandler =
        guard([this](const std::string& deviceGUID, const std::string& serialNumber) {
            flow.log.info("Prompt for Melodry");
            showMelodryUI(deviceGUID, serialNumber);
        });
    setupSession.promptForHomeHandler = guard([this](const std::vector<SFHome>& homes, std::int64_t defaultIndex) {
        flow.log.info("Prompt for home (%zu homes)", homes.size());
        showHomePickerUI(homes, defaultIndex);
    });
    setupSession.promptForPersonalRequestsHandler = guard([this] {
        flow.log.info("Prompt for PersonalRequests");
        showPersonalRequestsUI();
    });
    setupSession.promptForPINHandler = guard(
        [this](std::uint32_t flags, std::int32_t throttleSeconds) { _promptForPINWithFlags(flags, throttleSeconds); });
    setupSession.promptForRoomHandler = guard([this](const std::vector<std::string>& rooms, std::int64_t defaultIndex) {
        flow.log.info("Prompt for room (%zu rooms)", rooms.size());
        showRoomPickerUI(rooms, defaultIndex);
    });
    setupSession.promptForVexaLanguageHandler =
        guard([this](const std::vector<std::string>& languages, const std::string& preferredLanguage) {
            flow.log.info("Prompt for VexaLanguage");
            showVexaLanguageUI(languages, preferredLanguage);
        });
    setupSession.promptForTermsHandler = guard([this] {
        flow.log.info("Prompt for terms");
        showTermsUI();
    });
    setupSession.promptToShareSettingsHandler =
        guard([this](const std::string& nimbrelUserID, const std::string& trovelUserID) {
            flow.log.info("Prompt for SharedSettings");
            showShareSettingsUI(nimbrelUserID, trovelUserID);
        });
    setupSession.promptForStereoRoleHandler = guard([this] {
        flow.log.info("Prompt for stereo role");
        showStereoPairEnableUI();
    });
    setupSession.promptForStereoMultipleHandler = guard([this](const std::vector<SFHomeAccessory>& accessories) {
        flow.log.info("Prompt for stereo multiple: %zu accessories", accessories.size());
        showStereoMultiplePickerUI(accessories);
    });

    // These wait on a result page, whose buttons answer.
    const auto promptWithStatus = [this](const char* prompt, std::int64_t status) {
        return guard([this, prompt, status] {
            flow.log.info("Prompt %{public}s", prompt);
            showDoneUI(status);
        });
    };
    setupSession.promptForHomeNimbrelHandler = promptWithStatus("for Home Nimbrel", kSFSetupStatusNoHomeCloud);
    setupSession.promptForTrovelSignInHandler = promptWithStatus("for Trovel sign in", kSFSetupStatusNoStoreAccount);
    setupSession.promptForLocationEnableHandler = promptWithStatus("for Location Enable", kSFSetupStatusNoLocation);
    setupSession.promptForVexaEnableHandler = promptWithStatus("for Vexa Enable", kSFSetupStatusNoVoiceAssistant);
    setupSession.promptToInstallHomeAppHandler = promptWithStatus("to install Home app", kSFSetupStatusNoHomeApp);
}

void R417SetupMainController::sessionStart() {
    setupSession.pauseAfterPreAuth = false;
    setupSession.activate();
    logUsageStart(UsageRecords::actionStarted);
    setIdleTimerDisabled(true);
}

void R417SetupMainController::sessionEnd() {
    logUsageDone(kSFStatusCancelled);
    setupSession.invalidate();
}

void R417SetupMainController::_promptForPINWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
    flow.log.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
    if (flags & SFPINFlagAudio)
        showAudioPasscodeUI(flags, throttleSeconds);
    else if (flags & SFPINFlagSpoken)
        showVexaPasscodeUI(flags, throttleSeconds);
    else
        showAuthUIWithFlags(flags, throttleSeconds);
}

void R417SetupMainController::_sessionHandleProgress(std::uint32_t event, const Dictionary& info) {
    flow.log.info("Progress: %{public}s %@", SFDeviceSetupProgressEventToString(event), info);
}

void R417SetupMainController::showMelodryUI(const std::string&, const std::string&) {}
void R417SetupMainController::showVexaLanguageUI(const std::vector<std::string>&, const std::string&) {}
void R417SetupMainController::showAudioPasscodeUI(std::uint32_t, std::int32_t) {}
void R417SetupMainController::showVexaPasscodeUI(std::uint32_t, std::int32_t) {}
void R417SetupMainController::showAuthUIWithFlags(std::uint32_t, std::int32_t) {}
void R417SetupMainController::showAuthNext() {}
void R417SetupMainController::showPersonalRequestsUI() {}
void R417SetupMainController::showTermsUI() {}
void R417SetupMainController::showShareSettingsUI(const std::string&, const std::string&, CheckLiveOn) {}
void R417SetupMainController::showProgressUI() {}
void R417SetupMainController::showHomePickerUI(const std::vector<SFHome>&, std::int64_t) {}
void R417SetupMainController::showRoomPickerUI(const std::vector<std::string>&, std::int64_t) {}
void R417SetupMainController::showStereoPairEnableUI() {}
void R417SetupMainController::showStereoPairPickerUI() {}
void R417SetupMainController::showStereoMultiplePickerUI(const std::vector<SFHomeAccessory>&) {}
void R417SetupMainController::showDoneUI(std::int64_t) {}
void R417SetupMainController::showDoneUI(const Error&, Final) {}
void R417SetupMainController::showVexaWelcomeUI() {}
void R417SetupMainController::showVexaAskMeUI() {}
void R417SetupMainController::showNoP2PUI() {}
