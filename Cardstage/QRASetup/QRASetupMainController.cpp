/*
 * Provides the card that sets up a device through a QRA session. The start page begins the
 * session, whose events then drive the card: the end of the security step brings up the progress
 * page, later events advance its rows, and a final event or an error brings up the result page.
 * Every outcome ends in showDoneUI, which looks up the page for the status in one table. The test
 * modes go through the same pages without a session. The classes are private to this file and
 * reach the rest of the program only through homeAudioSetupCards.
 */
#include "Cardstage/QRASetup/QRASetupMainController.h"

#include "Cardstage/common/UnlockRequest.h"
#include "Cardstage/common/setup/HomeSetupMainController.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/common/setup/UsageRecords.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/StartPage.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SetupNames.h"

namespace {

constexpr Log qraSetupLog{"QRASetupViewController"};

// The test modes by their numbers. The first one succeeds, the next two time out; each further one fails at once.
constexpr SFSetupStatus failuresAtStart[] = {
    kSFSetupStatusNoWiFi,          kSFSetupStatusWiFiIncompatible,
    kSFSetupStatusNoAccount,       kSFSetupStatusAccountIncompatible,
    kSFSetupStatusNoStoreAccount,  kSFSetupStatusNoHomeCloud,
    kSFSetupStatusAccountMismatch, kSFSetupStatusNoKeychain,
};
// Modes 4 to 11 stand for the eight entries above: mode 6 is entry 2, kSFSetupStatusNoAccount. A
// further entry needs `lastMode` raised by one.
constexpr int modeSuccess = 1, firstFailureAtStart = 4, lastMode = 11;

HomeSetupPages pages() {
    return {.code = "AuthUI",
            .progress = "ProgressUI",
            .codeInstructions = "AUTH_INSTRUCTIONS_QRA",
            .progressRows = {{{SFSetupEventWiFiStart}, "SETTING_UP_WIFI"},
                             {{SFSetupEventActivationStart}, "ACTIVATING"},
                             {{SFSetupEventNimbrelStart}, "SETTING_UP_NIMBREL"},
                             {{SFSetupEventDwelloraStart}, "SETTING_UP_DWELLORA"}},
            .slantsSuggestedRooms = true};
}

// A failure that leads to a page of the account's settings.
ResultRow accountRow(SFSetupStatus status, std::string_view page, const char* icon, std::string_view opens) {
    return {.statuses = {status},
            .page = page,
            .image = ui::Image::named(icon).asAppIcon(),
            .reason = CSGDismissReasonOpenAccountSettings,
            .opens = opens};
}

// The table of outcomes, by status. Status 0 is success; the rows with their own page come next,
// and the remaining failures share the page "DoneUI" with general texts.
std::vector<ResultRow> results() {
    constexpr std::string_view cloudSettings = "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE";
    ResultRow incompatible =
        accountRow(kSFSetupStatusAccountIncompatible, "NimbrelError", "app:com.velmar.Nimbrel", cloudSettings);
    incompatible.title = "NIMBREL_INCOMPATIBLE_TITLE";
    incompatible.info = "NIMBREL_INCOMPATIBLE_DETAIL_QRA";
    ResultRow noStoreAccount =
        accountRow(kSFSetupStatusNoStoreAccount, "TrovelError", "TrovelIcon.png", "settings:page=STORE");
    // Replaces the reason set by accountRow, as this row opens the store's settings and not the
    // account's.
    noStoreAccount.reason = CSGDismissReasonUserClosed;
    std::vector<ResultRow> rows{
        {.statuses = {0}, .page = "DoneUI", .title = "QRA_SUCCESS_TITLE", .button = "DONE"},
        wifiNotConnectedRow("WIFI_NOT_CONNECTED_DETAIL_QRA"),
        wifiIncompatibleRow("WIFI_INCOMPATIBLE_DETAIL_QRA"),
        accountRow(kSFSetupStatusNoAccount, "NimbrelError", "app:com.velmar.Nimbrel", cloudSettings),
        incompatible,
        noStoreAccount,
        accountRow(kSFSetupStatusNoHomeCloud, "DwelloraError", "DwelloraIcon.png",
                   "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.Home"),
        accountRow(kSFSetupStatusNoKeychain, "NimbrelKeychainError", "app:com.velmar.Nimbrel",
                   "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.KeychainSync"),
        accountRow(kSFSetupStatusAccountMismatch, "NimbrelMismatch", "app:com.velmar.Nimbrel", cloudSettings),
    };
    addOtherFailureRows(rows, "DoneUI", "SETUP_FAILED_FORMAT", "SETUP_FAILED_DETAIL_QRA");
    return rows;
}

class QRASetupStartViewController final : public StartPage {
public:
    using StartPage::StartPage;

    void viewWillAppear() override {
        StartPage::viewWillAppear();
        // The title depends on whether the device is locked, so it is set now and again at each
        // unlock.
        titleStartButton();
        unlocks_ = observeUnlock([this] { titleStartButton(); });
        // Comes last, when the page is fully set up, because it acts as if the button had been
        // pressed.
        if (const auto main = mainController(); main && main->userInfo.get("autoStart", 0) != 0) handleStartButton();
    }

private:
    void titleStartButton() {
        ui::Button(page, "startButton")
            .setTitle(CSGLocalizedString(isLockedWithPasscode() ? "UNLOCK_TO_CONNECT" : "CONNECT"));
    }

    Subscription unlocks_;
};

class QRASetupMainController final : public HomeSetupMainController {
public:
    QRASetupMainController()
        : HomeSetupMainController({.log = qraSetupLog,
                                   .pagebook = "QRASetup",
                                   .name = "QRASetup",
                                   .animatesSwipedAway = true,
                                   .ignoresFirstHomePress = true,
                                   .testModes = lastMode},
                                  pages()) {}

    void viewDidAppear() override {
        usage_.viewDidAppear(userInfo);
        HomeSetupMainController::viewDidAppear();
    }

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<QRASetupStartViewController>(ui::Pagebook::startPage,
                                                    StartPageValues{.started = guard([this] { startSetup(); })});
    }

    void start() override { externalDismissal_ = dismissOnExternalRequest(*this); }

    void stop() override {
        // Cancelled before the base class stops, so that no request from outside reaches a card
        // that is being taken down.
        externalDismissal_.cancel();
        HomeSetupMainController::stop();
    }

    // Also logs a card that is closed before setup begins; startSetup logs the same record with
    // actionStarted in place of a reason.
    void willDismiss(CSGDismissReason reason) override { usage_.logUsageStart(reason, badPINCount_); }

    // The test modes are handled first because they need no device. Modes 4 and up fail at once,
    // and the others go to the code page after a second. Without a device identifier nothing
    // starts and the start page stays.
    void startSetup() {
        if (testMode.number >= firstFailureAtStart)
            return showDoneUI(SFStatusError(failuresAtStart[testMode.number - firstFailureAtStart]));
        if (isInTestMode()) return afterTestDelay(*this, 1s, [this] { showAuthUIWithFlags(0, -1); });
        if (!deviceIdentifier)
            return qraSetupLog.fault("### Bad device identifier: '%@'", userInfo.get("deviceIdentifier", ""));
        _sessionStart(std::make_unique<SFDeviceSetupQRASession>());
        usage_.logUsageStart(UsageRecords::actionStarted, badPINCount_);
    }

    // Events that are not listed are only logged.
    void _sessionHandleProgress(std::uint32_t event, const Dictionary& info) override {
        qraSetupLog.info("Progress: %s %@", SFDeviceSetupProgressEventToString(event), info);
        switch (event) {
            case SFSetupEventWiFiStart:
            case SFSetupEventActivationStart:
            case SFSetupEventNimbrelStart:
            case SFSetupEventDwelloraStart:
                // The page exists only once showProgressUI has run, so an event that comes earlier
                // moves no row.
                if (const auto progress = existingPage<ProgressPage>("ProgressUI"))
                    progress->handleProgressEvent(event);
                return;
            case SFSetupEventSecurityFinish: return showProgressUI();
            case SFSetupEventFinal: return showDoneUI({});
            case SFSetupEventError:
                qraSetupLog.error("### Setup failed: %@", setupFailureIn(info));
                return showDoneUI(setupFailureIn(info));
        }
    }

    void showDoneUI(const Error& error) {
        qraSetupLog.info("Show done UI: %@", error);
        // Lets go of the session and allows the screen to sleep again before the result is shown,
        // on success and failure alike.
        setupSession_ = nullptr;
        setIdleTimerDisabled(false);
        const std::vector<ResultRow> rows = results();
        // The first outcome chooses the page. A further call keeps that page and only gives it the
        // new error.
        if (!vcDone_)
            vcDone_ = newPage<ResultPage>(resultRowFor(error.code, rows).page, rows,
                                          setupProblemReport("QRASetup: Devedizev Izori Failed"));
        vcDone_->setError(error);
        show(vcDone_);
        usage_.logUsageDone(error.code, badPINCount_);
    }

    // After a second, mode 1 goes on to the choice of home, and modes 2 and 3 end with a timeout.
    void testCodeAccepted() override {
        showProgressUI();
        afterTestDelay(*this, 1s, [this] {
            if (testMode.number == modeSuccess)
                showTestHomes();
            else
                showDoneUI(SFStatusError(kSFStatusTimeout));
        });
    }

    // An empty error stands for success, as it does for SFSetupEventFinal.
    void testRoomChosen() override { showDoneUI({}); }

    UsageRecords usage_{qraSetupLog, "QRASetup"};
    std::shared_ptr<ResultPage> vcDone_;
    Subscription externalDismissal_;
};

}  // namespace

ui::CardClasses homeAudioSetupCards() {
    return {ui::CardClasses::row<QRASetupMainController>("QRASetupMainController")};
}
