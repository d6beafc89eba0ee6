#include "Cardstage/QuolmSetup/QuolmSetupMainController.h"

#include <list>

#include "Cardstage/QuolmSetup/PhoneMigration.h"
#include "Cardstage/QuolmSetup/QuolmSetupPages.h"
#include "Cardstage/common/CardRecords.h"
#include "Cardstage/common/CodePage.h"
#include "Cardstage/common/scanner/VisualAuth.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/common/setup/UsageRecords.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/setup/SFDeviceSetupSessionQuolm.h"

namespace {

constexpr Log phoneSetupLog{"QuolmSetupViewController"};

enum PhoneSetupTestMode { succeeds = 1, timesOut };

using QuolmSetupAuthViewController = CodePage;

// The setups whose cards are hidden. Each goes on until its end, and keeps the program up for so long.
struct HiddenSetups {
    using Session = std::unique_ptr<SFDeviceSetupSessionQuolm>;

    void add(Session session) {
        const auto added =
            all.emplace(all.end(), std::move(session), kondu::LauncherLine::current()->beginTransaction());
        added->first->progressHandler = [this, added](std::uint32_t event, const Dictionary&) {
            if (event == SFSetupEventFinal || event == SFSetupEventStopSetup) all.erase(added);
        };
    }

    std::list<std::pair<Session, Subscription>> all;
};

// Start page, the code, then the pages that follow the session: Finish, BackupSync and Done.
class QuolmSetupMainController final : public CSGBaseMainController {
public:
    QuolmSetupMainController()
        : CSGBaseMainController({.log = phoneSetupLog,
                                 .pagebook = "QuolmSetup",
                                 .name = "QuolmSetup",
                                 .ignoresFirstHomePress = true,
                                 .testModes = timesOut}) {}

    void viewDidAppear() override {
        usage_.viewDidAppear(userInfo);
        CSGBaseMainController::viewDidAppear();
    }

private:
    void configure(const PLSRemoteAlertConfigurationContext&) override {
        const auto code = [&](const char* key) { return userInfo.get(key, std::uint8_t{0}); };
        other_ = {code("deviceClassCode"), code("deviceModelCode"), code("colorCode")};
    }

    void _willAppearInRemoteViewController() override {
        CSGBaseMainController::_willAppearInRemoteViewController();
        _remoteViewControllerProxy->setAllowsAlertStacking(true);
    }

    std::shared_ptr<ui::ViewController> firstPage() override {
        return vcStart_ = newPage<QuolmSetupStartViewController>(
                   ui::Pagebook::startPage, other_, guard([this] { showWiFi(); }),
                   guard([this] { isInTestMode() ? playSession() : _sessionStart(); }));
    }

    // The card that conveyd shows after an unlock goes on by itself.
    void start() override {
        const bool isForPhone = userInfo.get("deviceActionType", 0u) == SFDeviceActionQuolmSetup;
        if (isForPhone && userInfo.get("autoStart", false)) vcStart_->handleStartButton();
    }

    void _sessionStart() {
        SFDevice peer;
        peer.identifier = deviceIdentifier.value_or(Uuid());
        peer.osVersion = userInfo.get("osVersion", std::uint8_t{0});
        flow.log.info("Start setup with %@", peer);
        setupSession_ = std::make_unique<SFDeviceSetupSessionQuolm>();
        setupSession_->peerDevice = peer;
        setupSession_->progressHandler =
            guard([this](std::uint32_t event, const Dictionary& info) { _sessionHandleProgress(event, info); });
        setupSession_->promptForPINHandler = guard([this](std::uint32_t flags, std::int32_t throttleSeconds) {
            flow.log.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
            showAuthUIWithFlags(flags, throttleSeconds, ui::Animated::yes);
        });
        setupSession_->activate();
        logUsageStart(UsageRecords::actionStarted);
        setIdleTimerDisabled(true);
    }

    void _sessionHandleProgress(std::uint32_t event, const Dictionary& info) {
        flow.log.info("Progress: %{public}s %@", SFDeviceSetupProgressEventToString(event), info);
        if (!setupSession_) return;
        switch (event) {
            case SFSetupEventFinal:
                showDoneUI(info.contains(kSFSetupErrorKey) ? setupFailureIn(info) : Error());
                return setIdleTimerDisabled(false);
            case SFSetupEventSecurityFinish:
                return visualAuth_.finish(guard([this] {
                    if (vcStart_) vcStart_->containerView.reactivate();
                }));
            case SFSetupEventSetupResumed: migration_.resume(*setupSession_); [[fallthrough]];
            case SFSetupEventSetupPeerSWUpdate:
                if (const auto vcFinish = existingPage<QuolmSetupFinishViewController>("Finish"))
                    vcFinish->handleProgressEvent(event);
                return;
            case SFSetupEventUsherStarting: return showFinishUI();
            case SFSetupEventBackupProgress:
            case SFSetupEventSyncProgress: return showBackupSyncUI(event, info);
            case SFSetupEventStopSetup:
                flow.log.info("Stop setup from target");
                return dismiss(CSGDismissReasonPeerStopped);
            case SFSetupEventPINPair:
                flow.log.info("PIN pair from target");
                return visualAuth_._handleVisualAuthEvent(CodeScannerViewController::pairManually);
            case SFSetupEventMigrateStart: return migration_._handleMigrateStart(*setupSession_);
            default: return;
        }
    }

    void showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds, ui::Animated animated) {
        const auto existing = existingPage<QuolmSetupAuthViewController>("ManualAuth");
        if ((flags & VisualAuth::offeredFlag) && !existing)
            return visualAuth_.prompt(vcNav, other_.text("QUOLM_SETUP_SCANNER_TITLE"), throttleSeconds);
        show(existing ? existing : newPage<QuolmSetupAuthViewController>("ManualAuth", codePageValues()), animated);
        if (existing) existing->showWithFlags(flags, throttleSeconds);
    }

    CodePageValues codePageValues() {
        return {.length = 6,
                .instructions = CSGDeviceClassKeyEx("QUOLM_SETUP_ENTER_PIN", other_.otherDeviceClassCode),
                .hidesInfoWhileChecking = true,
                .testCode = CSGTestPIN("testPINPhone", 708291),
                .tryCode = guard([this](const std::string& pin) { _tryPIN(pin); }),
                .testCodeAccepted = guard([this] { showFinishUI(), playProgressAfter(3s); }),
                .codeWasWrong = guard([this] { ++badPINCount_; })};
    }

    void _tryPIN(const std::string& pin) {
        flow.log.info("Try PIN '%@'", "*");
        if (setupSession_) setupSession_->tryPIN(pin);
    }

    void showStartUI() {
        vcStart_->autoStart = true;
        show(vcStart_, ui::Animated::no);
    }

    void showWiFi() {
        flow.log.info("Show WiFi");
        show(newPage<QuolmSetupWiFiViewController>("WiFi", guard([this] { showStartUI(); })), ui::Animated::no);
    }

    void showFinishUI() {
        flow.log.info("Show finish UI");
        show(pageNamed<QuolmSetupFinishViewController>("Finish", other_), ui::Animated::no);
    }

    void showBackupSyncUI(std::uint32_t event, const Dictionary& info) {
        flow.log.info("Show BackupSync UI");
        const bool isNew = !existingPage<QuolmSetupBackupSyncViewController>("BackupSync");
        const auto vcBackupSync = pageNamed<QuolmSetupBackupSyncViewController>(
            "BackupSync", other_, guard([this] {
                if (setupSession_) Program::current().shared<HiddenSetups>()->add(std::move(setupSession_));
            }));
        vcBackupSync->handleProgressEvent(event, info);
        if (isNew) show(vcBackupSync, ui::Animated::no);  // again for each event would end the user's drags
    }

    void showDoneUI(const Error& error) {
        flow.log.info("Show done UI: %{public}@", error);
        const auto vcDone =
            pageNamed<QuolmSetupDoneViewController>("Done", other_, /*namesAccount=*/!vcStart_->myVelmarID().empty());
        vcDone->setError(error);
        setupSession_ = nullptr;
        visualAuth_.dismissScanner();
        dismissWhatLiesOverPages();
        show(vcDone, ui::Animated::no);
        logUsageDone(error.code);
    }

    // What a test mode shows in place of a session.
    void playSession() {
        afterTestDelay(*this, 1s, [this] { showAuthUIWithFlags(0, -1, ui::Animated::yes); });
    }

    void playProgressAfter(Duration delay) {
        afterTestDelay(*this, delay, [this] { _handleTestTimerFired(); });
    }

    void _handleTestTimerFired() {
        constexpr int steps = 10;
        const int stage = testStage_++;
        if (stage > 2 * steps + 1)
            return showDoneUI(testMode.number == timesOut ? statusError(kSFStatusTimeout, "Fake Timeout") : Error());
        const bool syncs = stage > steps;
        const int step = syncs ? stage - steps - 1 : stage;
        const double seconds = syncs ? 2000 : 500, progress = 1.0 * step / steps;
        showBackupSyncUI(syncs ? SFSetupEventSyncProgress : SFSetupEventBackupProgress,
                         {{kSFSetupProgressKey, progress},
                          {kSFSetupRemainingSecondsKey, step == 0 ? -1 : seconds - seconds * progress}});
        playProgressAfter(step == steps ? Duration(2s) : Duration(300ms));
    }

    void logUsageStart(std::int32_t action) {
        const auto written = usage_.logUsageStart(action, badPINCount_);
        if (!written) return;
        QMTSharingProximityQuolmSetupTriggered record;
        record.sessionUUID = written->sid;
        record.smoothedRSSI = written->rssi;
        record.userActionType = static_cast<std::uint32_t>(action);
        record.userMs = metrics::clampTo<std::uint32_t>(static_cast<double>(written->ms));
        SFQMTSubmit(metricID::proximityQuolmSetup, record);
    }

    void logUsageDone(std::int64_t status) {
        const auto written = usage_.logUsageDone(status, badPINCount_);
        if (!written) return;
        QMTSharingProximityQuolmSetupResult record;
        record.sessionUUID = written->sid;
        record.smoothedRSSI = written->rssi;
        record.errorCode = metrics::clampTo<std::int32_t>(static_cast<double>(status));
        record.durationMs = metrics::clampTo<std::uint32_t>(static_cast<double>(written->ms));
        record.incorrectPINCount = badPINCount_;
        SFQMTSubmit(metricID::proximityQuolmSetup, record);
    }

    void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& actions) override {
        const auto vcFinish = existingPage<QuolmSetupFinishViewController>("Finish");
        if (vcFinish && vcFinish->isInWindow()) return flow.log.info("Button actions are blocked");
        CSGBaseMainController::handleButtonActions(actions);
    }

    void willDismiss(CSGDismissReason reason) override {
        logUsageStart(reason);
        visualAuth_.dismissScanner();
    }

    void stop() override {
        setupSession_ = nullptr;
        vcStart_ = nullptr;
    }

    int testStage_ = 0;
    OtherDevice other_;
    std::uint32_t badPINCount_ = 0;
    UsageRecords usage_{flow.log, "QuolmSetup"};
    std::shared_ptr<QuolmSetupStartViewController> vcStart_;
    PhoneMigration migration_{flow.log, [this](Dictionary event) {
                                  if (setupSession_) setupSession_->sendAppEvent(std::move(event));
                              }};
    VisualAuth visualAuth_{flow.log,
                           {.tryCode = [this](const std::string& code) { _tryPIN(code); },
                            .pairManually =
                                [this] {
                                    if (setupSession_) setupSession_->setPairFlags(0);
                                    showAuthUIWithFlags(0, -1, ui::Animated::no);
                                },
                            .cancel = [this](bool) { dismiss(CSGDismissReasonUserClosed); }}};
    std::unique_ptr<SFDeviceSetupSessionQuolm> setupSession_;
};

}  // namespace

ui::CardClasses phoneSetupCards() {
    return {ui::CardClasses::row<QuolmSetupMainController>("QuolmSetupMainController")};
}
