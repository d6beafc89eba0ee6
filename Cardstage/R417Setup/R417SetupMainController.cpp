#include "Cardstage/R417Setup/R417SetupMainController.h"

#include <algorithm>

#include "Cardstage/R417Setup/R417SetupChoicePages.h"
#include "Cardstage/R417Setup/R417SetupCodePages.h"
#include "Cardstage/R417Setup/R417SetupDoneViewController.h"
#include "Cardstage/R417Setup/R417SetupNoP2PViewController.h"
#include "Cardstage/R417Setup/R417SetupPersonalRequestsViewController.h"
#include "Cardstage/R417Setup/R417SetupPickers.h"
#include "Cardstage/R417Setup/R417SetupProgressViewController.h"
#include "Cardstage/R417Setup/R417SetupStartViewController.h"
#include "Cardstage/R417Setup/R417SetupStereoPages.h"
#include "Cardstage/R417Setup/R417SetupVexaAskMeViewController.h"
#include "Cardstage/R417Setup/R417SetupVexaWelcomeViewController.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/metrics/Metrics.h"
#include "platform/plinthos/RemoteAlertService.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFTestFlags.h"
#include "vuvidir/SFUtilities.h"
#include "vuvidir/SetupNames.h"

namespace {

constexpr Log r417SetupLog{"R417SetupViewController"};

constexpr std::uint64_t testFlagNoPeerToPeer = 0x80000000;

struct ResultPageRow {
    std::vector<std::int64_t> statuses;
    std::string_view identifier;
};
// Every other status, success too, has the page "DoneUI".
const ResultPageRow resultPages[] = {
    {{301000, 301004, 301020, 301021, 301028, 301034}, "WiFiError"},
    {{301005, 301011, 301027}, "NimbrelError"},
    {{301006}, "Nimbrel2Factor"},
    {{301007}, "TrovelError"},
    {{301010}, "DwelloraError"},
    {{301017}, "Nimbrel2FactorTrovel"},
    {{301018}, "NonOwnerHome"},
    {{301019}, "InstallHomeApp"},
    {{301022}, "Location"},
    {{301023}, "VexaEnable"},
    {{301024, -71163}, "ResetHome"},
};

std::string readableAccount(const std::string& name) {
    return SFStringContainsOnlyPhoneNumberCharacters(name) ? SFLocalizePhoneNumber(name) : name;
}

}  // namespace

ui::CardClasses speakerSetupCards() {
    return {ui::CardClasses::row<R417SetupMainController>("R417SetupMainController")};
}

R417SetupMainController::R417SetupMainController()
    : CSGBaseMainController({.log = r417SetupLog,
                             .pagebook = "R417Setup-r417",
                             .name = "R417Setup",
                             .animatesSwipedAway = true,
                             .ignoresFirstHomePress = true,
                             .testModes = R417TestMode::enterpriseWiFi}) {}

void R417SetupMainController::configure(const PLSRemoteAlertConfigurationContext&) {
    const Defaults preferences(sharingPreferencesDomain);
    deviceColorCode = userInfo.get("colorCode", std::uint8_t{0});
    testMode.flags |= SFTestFlagsFromString(preferences.text("testParams").value_or(""));
    progressDetail = preferences.integer("saProgressDetail").value_or(0) != 0;
    kinweaveClient.activateWithCompletion([log = flow.log](const Error& error) {
        error ? log.fault("### Kinweave activate failed: %@", error) : log.info("Kinweave activate");
    });
    SFDevice peer;
    peer.identifier = deviceIdentifier.value_or(Uuid());
    peer.osVersion = userInfo.get("osVersion", std::uint8_t{0});
    _sessionInit(peer);
}

void R417SetupMainController::_willAppearInRemoteViewController() {
    CSGBaseMainController::_willAppearInRemoteViewController();
    _remoteViewControllerProxy->setAllowsAlertItems(true);
    _remoteViewControllerProxy->setAllowsAlertStacking(true);
}

std::shared_ptr<ui::ViewController> R417SetupMainController::firstPage() {
    return newPage<R417SetupStartViewController>(ui::Pagebook::startPage);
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
    return setupSession.hallonetTestState() == SFHallonetTestStateFailed || testMode.flags & testFlagNoPeerToPeer;
}

void R417SetupMainController::logUsageStart(std::int32_t action) { usage_.logUsageStart(action, badPINCount); }

void R417SetupMainController::logUsageDone(std::int64_t status) {
    usage_.logUsageDone(status, badPINCount, {{"secured", sessionSecured_}});
}

void R417SetupMainController::showKeyboard() {
    if (!vcNav) return;
    if (const auto page = std::dynamic_pointer_cast<CodePage>(vcNav->topViewController())) page->showKeyboard();
}

void R417SetupMainController::_sessionInit(const SFDevice& peerDevice) {
    setupSession.additionalMetrics = {
        {"trigMs", metrics::milliseconds<std::uint32_t>(userInfo.get("triggerSecs", 0.0))}};
    setupSession.peerDevice = peerDevice;
    setupSession.testFlags = testMode.flags;
    setupSession.touchRemoteEnabled = true;
    setupSession.progressHandler =
        guard([this](std::uint32_t event, const Dictionary& info) { _sessionHandleProgress(event, info); });

    setupSession.promptForPINHandler = guard(
        [this](std::uint32_t flags, std::int32_t throttleSeconds) { _promptForPINWithFlags(flags, throttleSeconds); });
    setupSession.promptForHomeHandler = guard([this](const std::vector<SFHome>& homes, std::int64_t defaultIndex) {
        flow.log.info("Prompt for home (%zu homes)", homes.size());
        showHomePickerUI(homes, defaultIndex);
    });
    setupSession.promptForRoomHandler = guard([this](const std::vector<std::string>& rooms, std::int64_t suggested) {
        flow.log.info("Prompt for room (%zu rooms)", rooms.size());
        showRoomPickerUI(rooms, suggested);
    });
    setupSession.promptForStereoMultipleHandler = guard([this](const std::vector<SFHomeAccessory>& accessories) {
        flow.log.info("Prompt for stereo multiple: %zu accessories", accessories.size());
        showStereoMultiplePickerUI(accessories);
    });

    using Main = R417SetupMainController;
    const auto prompt = [this](const char* what, auto show) {
        return guard([this, what, show](const auto&... values) {
            flow.log.info("Prompt %{public}s", what);
            std::invoke(show, *this, values...);
        });
    };
    setupSession.promptForMelodryHandler = prompt("for Melodry", &Main::showMelodryUI);
    setupSession.promptForPersonalRequestsHandler = prompt("for PersonalRequests", &Main::showPersonalRequestsUI);
    setupSession.promptForVexaLanguageHandler = prompt("for VexaLanguage", &Main::showVexaLanguageUI);
    setupSession.promptForTermsHandler = prompt("for terms", &Main::showTermsUI);
    setupSession.promptForStereoRoleHandler = prompt("for stereo role", &Main::showStereoPairEnableUI);
    setupSession.promptToShareSettingsHandler = prompt(
        "for SharedSettings", [](Main& main, const auto&... accounts) { main.showShareSettingsUI(accounts...); });

    // These wait on a result page, whose buttons answer.
    const auto result = [](std::int64_t status) { return [status](Main& main) { main.showDoneUI(status); }; };
    setupSession.promptForHomeNimbrelHandler = prompt("for Home Nimbrel", result(kSFSetupStatusNoHomeCloud));
    setupSession.promptForTrovelSignInHandler = prompt("for Trovel sign in", result(kSFSetupStatusNoStoreAccount));
    setupSession.promptForLocationEnableHandler = prompt("for Location Enable", result(kSFSetupStatusNoLocation));
    setupSession.promptForVexaEnableHandler = prompt("for Vexa Enable", result(kSFSetupStatusNoVoiceAssistant));
    setupSession.promptToInstallHomeAppHandler = prompt("to install Home app", result(kSFSetupStatusNoHomeApp));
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
    if (!vcNav) return;
    switch (event) {
        case SFSetupEventFinal:
        case SFSetupEventSetupFinished: return showDoneUI(Error(), Final::yes);
        case SFSetupEventError: {
            const Error error = setupFailureIn(info);
            flow.log.fault("### Setup failed: %@", error);
            return showDoneUI(error, Final::yes);
        }
        case SFSetupEventSecurityFinish: sessionSecured_ = true; return;
        case SFSetupEventCheckingNimbrel:
        case SFSetupEventCheckingMelodry:
        case SFSetupEventDwelloraStart:
            if (!progressDetail) return;
            break;
        case SFSetupEventPreAuthStart:
            if (setupSession.pauseAfterPreAuth) return;  // the start page waits for the speaker's label
            break;
        case SFSetupEventSecurityStart:
        case SFSetupEventCheckingAccount:
        case SFSetupEventWiFiStart:
        case SFSetupEventActivationStart:
        case SFSetupEventNimbrelStart:
        case SFSetupEventDwelloraSetupStart:
        case SFSetupEventReportSuccess: break;
        case SFSetupEventVexaWelcome:
        case SFSetupEventVexaDialogA:
            showVexaWelcomeUI();
            return existingPage<R417SetupVexaWelcomeViewController>("VexaWelcome")->handleProgressEvent(event, info);
        case SFSetupEventVexaDialogBStart:
        case SFSetupEventVexaDialogBHome:
        case SFSetupEventVexaDialogBNews:
        case SFSetupEventVexaDialogBWeather:
        case SFSetupEventVexaDialogBClock:
        case SFSetupEventVexaDialogBMusic:
        case SFSetupEventVexaDialogCMusic:
        case SFSetupEventVexaDialogCNews:
        case SFSetupEventVexaDialogCWeather:
            showVexaAskMeUI();
            return existingPage<R417SetupVexaAskMeViewController>("VexaAskMe")->handleProgressEvent(event, info);
        default: return;
    }
    showProgressUI();
    progressPage()->handleProgressEvent(event);
}

void R417SetupMainController::showAudioPasscodeUI(std::uint32_t, std::int32_t) {
    flow.log.info("Show audio passcode UI");
    if (vcNav) show(pageNamed<R417SetupAudioPasscodeViewController>("AudioPasscode"));
}

void R417SetupMainController::showVexaPasscodeUI(std::uint32_t flags, std::int32_t throttleSeconds) {
    flow.log.info("Show Vexa passcode UI");
    promptForCode<R417SetupVexaPasscodeViewController>(
        "VexaPasscode", flags, throttleSeconds,
        codePageValues({.logWord = "VexaPasscode",
                        .instructions = "AS_AUTH_INSTRUCTIONS_VEXA_ROOMEL",
                        .incorrect = "AS_AUTH_INSTRUCTIONS_VEXA_INCORRECT",
                        .testCodeAccepted = guard([this] { showHomePickerUI({}, -1); })}));
}

void R417SetupMainController::showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
    flow.log.info("Show auth UI");
    promptForCode<R417SetupAuthViewController>("AuthUI", flags, throttleSeconds,
                                               codePageValues({.alphaNumeric = true,
                                                               .instructions = "AS_AUTH_INSTRUCTIONS_ROOMEL",
                                                               .incorrect = "AS_AUTH_INCORRECT_SERIAL",
                                                               .hidesInfoWhileChecking = true,
                                                               .testCodeAccepted = guard([this] { showAuthNext(); })}));
}

CodePageValues R417SetupMainController::codePageValues(CodePageValues values) {
    values.tryCode = guard([this](const std::string& code) { setupSession.pairSetupTryPIN(code); });
    values.codeWasWrong = guard([this] { ++badPINCount; });
    return values;
}

void R417SetupMainController::showAuthNext() {
    if (!isInTestMode()) return;
    const bool isSplit = testMode.number == R417TestMode::splitAccounts;
    showShareSettingsUI("ada@example.com", isSplit ? "ada.music@example.com" : "ada@example.com");
}

void R417SetupMainController::showMelodryUI(const std::string& deviceGUID, const std::string& serialNumber) {
    flow.log.info("Show Melodry UI for %@, %@", deviceGUID, serialNumber);
    if (vcNav) show(newPage<R417SetupMelodryViewController>("Melodry"));
}

void R417SetupMainController::showVexaLanguageUI(const std::vector<std::string>& languages,
                                                 const std::string& preferredLanguage) {
    flow.log.info("Show Vexa language UI");
    if (!vcNav) return;
    const auto page = pageNamed<R417SetupVexaLanguageViewController>("VexaLanguage");
    page->prompt(languages, preferredLanguage);
    show(page);
}

void R417SetupMainController::showPersonalRequestsUI() {
    flow.log.info("Show PersonalRequests UI");
    if (vcNav)
        show(newPage<R417SetupPersonalRequestsViewController>(SFIsDevicePhone() ? "PersonalRequests"
                                                                                : "PersonalRequestsNonPellix"));
}

void R417SetupMainController::showTermsUI() {
    flow.log.info("Show Terms UI");
    if (vcNav) show(newPage<R417SetupTermsViewController>("Terms"));
}

void R417SetupMainController::showShareSettingsUI(const std::string& nimbrelUserID, const std::string& trovelUserID,
                                                  CheckLiveOn checkLiveOn) {
    if (!vcNav) return;
    if (checkLiveOn == CheckLiveOn::yes) {
        const auto asks = Prefs_GetInt64(sharingPreferencesDomain, "saLiveOnAsk");
        if (asks ? *asks != 0 : IsVelmarInternalBuild()) {
            flow.log.info("Show LiveOn UI");
            return show(newPage<R417SetupLiveOnViewController>("LiveOn", nimbrelUserID, trovelUserID));
        }
    }
    flow.log.info("Show ShareSettings UI");
    const bool isSplit = !trovelUserID.empty() && trovelUserID != nimbrelUserID;
    show(pageNamed<R417SetupShareSettingsViewController>(isSplit ? "ShareSettingsSplit" : "ShareSettingsCombined",
                                                         readableAccount(nimbrelUserID),
                                                         readableAccount(trovelUserID)));
}

void R417SetupMainController::showProgressUI() {
    flow.log.info("Show progress UI");
    if (vcNav) show(progressPage());
}

std::shared_ptr<R417SetupProgressViewController> R417SetupMainController::progressPage() {
    return pageNamed<R417SetupProgressViewController>("ProgressUI", progressDetail);
}

void R417SetupMainController::showHomePickerUI(const std::vector<SFHome>& homes, std::int64_t defaultIndex) {
    flow.log.info("Show home picker UI");
    if (!vcNav) return;
    const auto page = pageNamed<R417SetupHomePickerViewController>("HomePickerUI");
    page->promptForHome(homes, defaultIndex);
    show(page);
}

void R417SetupMainController::showRoomPickerUI(const std::vector<std::string>& rooms,
                                               std::int64_t firstSuggestedIndex) {
    flow.log.info("Show room picker UI");
    if (!vcNav) return;
    const auto page = pageNamed<R417SetupRoomPickerViewController>("RoomPickerUI");
    page->promptForRoom(rooms, firstSuggestedIndex);
    show(page);
}

void R417SetupMainController::showStereoPairEnableUI() {
    flow.log.info("Show stereo pair enable UI");
    if (vcNav) show(pageNamed<R417SetupStereoPairEnableViewController>("StereoPairEnable"));
}

void R417SetupMainController::showStereoPairPickerUI() {
    flow.log.info("Show stereo pair picker UI");
    if (vcNav) show(pageNamed<R417SetupStereoPairPickerViewController>("StereoPairPicker"));
}

void R417SetupMainController::showStereoMultiplePickerUI(const std::vector<SFHomeAccessory>& accessories) {
    flow.log.info("Show stereo multiple picker UI");
    if (!vcNav) return;
    const auto page = newPage<R417SetupStereoMultiplePickerViewController>("StereoMultiple");
    page->promptForCounterpart(accessories);
    show(page);
}

void R417SetupMainController::showDoneUI(std::int64_t status) {
    showDoneUI(status == 0 ? Error() : SFStatusError(status), Final::no);
}

void R417SetupMainController::showDoneUI(const Error& error, Final final) {
    flow.log.info("Show done UI: %@", error);
    if (!vcNav) return;
    const auto* row = std::ranges::find_if(
        resultPages, [&](const ResultPageRow& each) { return std::ranges::count(each.statuses, error.code) > 0; });
    const auto page = newPage<R417SetupDoneViewController>(row == std::end(resultPages) ? "DoneUI" : row->identifier);
    page->setError(error);
    show(page);
    logUsageDone(error.code);
    if (final == Final::no) return;
    dismissWhatLiesOverPages();
    sessionEnd();
    setIdleTimerDisabled(false);
}

void R417SetupMainController::showVexaWelcomeUI() {
    flow.log.info("Show Vexa welcome UI");
    if (vcNav) show(pageNamed<R417SetupVexaWelcomeViewController>("VexaWelcome"));
}

void R417SetupMainController::showVexaAskMeUI() {
    flow.log.info("Show Vexa ask me UI");
    if (vcNav) show(pageNamed<R417SetupVexaAskMeViewController>("VexaAskMe"));
}

void R417SetupMainController::showNoP2PUI() {
    flow.log.info("Show NoP2P UI");
    if (vcNav) show(newPage<R417SetupNoP2PViewController>("NoP2P"));
}
