#include "Cardstage/TelvaneSetup/TelvaneSetupMainController.h"

#include "Cardstage/common/setup/HomeSetupMainController.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"

namespace {

constexpr Log telvaneSetupLog{"TelvaneSetupViewController"};

// Of the test flags, what the start button shows at once; of several the first.
constexpr std::pair<std::uint64_t, SFSetupStatus> failuresAtStart[] = {
    {0x8, kSFSetupStatusNoWiFi},     {0x10, kSFSetupStatusWiFiIncompatible},       {0x20, kSFSetupStatusNoAccount},
    {0x4, kSFSetupStatusNoPasscode}, {0x2000000, kSFSetupStatusWiFiConnectFailed},
};
constexpr std::uint64_t testFlagTimeout = 0x2;

HomeSetupPages pages() {
    return {.code = "Auth",
            .progress = "Progress",
            .progressRows = {{{SFSetupEventBasicConfigStart}, "SETTING_UP"},
                             {{SFSetupEventWiFiStart}, "SETTING_UP_WIFI"},
                             {{SFSetupEventActivationStart}, "ACTIVATING"},
                             {{SFSetupEventNimbrelStart}, "SETTING_UP_NIMBREL"},
                             {{SFSetupEventDwelloraStart}, "WAITING_FOR_DWELLORA"},
                             {{SFSetupEventDwelloraSetupStart}, "SETTING_UP_DWELLORA"}}};
}

std::vector<ResultRow> results() {
    const bool hasAccount = !Facts().get(facts::accountAltQSID).empty();
    std::vector<ResultRow> rows{
        {.statuses = {0}, .info = hasAccount ? "TELVANE_SETUP_FINISH_INFO" : "TELVANE_SETUP_FINISH_INFO_NO_ID"},
        wifiNotConnectedRow("WIFI_NOT_CONNECTED_DETAIL_TELVANE"),
        wifiIncompatibleRow("WIFI_INCOMPATIBLE_DETAIL_TELVANE"),
        {.statuses = {kSFSetupStatusNoAccount},
         .page = "NimbrelError",
         .image = ui::Image::named("app:com.velmar.Nimbrel").asAppIcon(),
         .reason = CSGDismissReasonOpenAccountSettings,
         .opens = CSGSettingsURL},
        {.statuses = {kSFSetupStatusNoPasscode},
         .page = "NoPasscode",
         .info = "TELVANE_PASSCODE_REQUIRED",
         .image = ResultPage::failureSign(),
         .reason = CSGDismissReasonOpenPasscodeSettings,
         .opens = Facts().get(facts::quorlin) ? "settings:page=Quorlin"
                                              : "settings:page=PRINTSEAL_PASSCODE&path=PRINTSEAL_PASSCODE"},
    };
    addOtherFailureRows(rows, "Done", "SETUP_FAILED_FORMAT", "SETUP_FAILED_DETAIL_TELVANE");
    return rows;
}

bool lacksRequiredPasscode() {
    const bool isRequired = Defaults(sharingPreferencesDomain).integer("saPasscodeRequired") != 0;
    return isRequired && !PLSGetScreenLockStatus().passcodeSet;
}

class TelvaneSetupMainController final : public HomeSetupMainController {
public:
    TelvaneSetupMainController()
        : HomeSetupMainController({.log = telvaneSetupLog, .pagebook = "TelvaneSetup", .name = "TelvaneSetup"},
                                  pages()) {}

private:
    enum class Final { no, yes };

    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<StartPage>(ui::Pagebook::startPage,
                                  StartPageValues{.whenSetupStartsElsewhere = CSGDismissReasonSetupStartedElsewhere,
                                                  .started = guard([this] { startSetup(); })});
    }

    void startSetup() {
        for (const auto& [flag, status] : failuresAtStart)
            if (testMode.flags & flag) return showDoneUI(SFStatusError(status));
        if (isInTestMode()) return afterTestDelay(*this, 1s, [this] { showAuthUIWithFlags(0, -1); });
        if (lacksRequiredPasscode()) return showDoneUI(SFStatusError(kSFSetupStatusNoPasscode));
        _sessionStart(std::make_unique<SFDeviceSetupTelvaneSession>());
    }

    void _sessionHandleProgress(std::uint32_t event, const Dictionary& info) override {
        switch (event) {
            case SFSetupEventFinal: telvaneSetupLog.info("Setup Finalized"); return showDoneUI({}, Final::yes);
            case SFSetupEventError:
                telvaneSetupLog.error("### Setup failed: %@", setupFailureIn(info));
                return showDoneUI(setupFailureIn(info), Final::yes);
            case SFSetupEventSetupFinished: telvaneSetupLog.info("Setup completed"); return showDoneUI({});
            case SFSetupEventSecurityFinish:
            case SFSetupEventBasicConfigStart:
            case SFSetupEventWiFiStart:
            case SFSetupEventActivationStart:
            case SFSetupEventNimbrelStart:
            case SFSetupEventDwelloraStart:
            case SFSetupEventDwelloraSetupStart: showProgressUI(); return progressPage()->handleProgressEvent(event);
        }
    }

    // The first result stays.
    void showDoneUI(const Error& error, Final final = Final::no) {
        telvaneSetupLog.info("Show done UI: %@", error);
        if (!std::exchange(isDone_, true)) {
            const std::vector<ResultRow> rows = results();
            const auto done = pageNamed<ResultPage>(resultRowFor(error.code, rows).page, rows,
                                                    setupProblemReport("TelvaneSetup: Devedizev Izori Failed"));
            done->setError(error);
            show(done);
        }
        if (final == Final::no) return;
        telvaneSetupLog.info("Invalidating session");
        setupSession_ = nullptr;
        setIdleTimerDisabled(false);
    }

    void testCodeAccepted() override { showTestHomes(); }

    void testRoomChosen() override {
        const Error outcome = testMode.flags & testFlagTimeout ? SFStatusError(kSFStatusTimeout) : Error();
        if (outcome) return showDoneUI(outcome);
        showProgressUI();
        afterTestDelay(*this, 2s, [this] { showDoneUI({}); });
    }

    bool isDone_ = false;
};

}  // namespace

ui::CardClasses tvBoxSetupCards() {
    return {ui::CardClasses::row<TelvaneSetupMainController>("TelvaneSetupMainController")};
}
