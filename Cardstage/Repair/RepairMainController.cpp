#include "Cardstage/Repair/RepairMainController.h"

#include "Cardstage/common/setup/ProgressPage.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/common/setup/UsageRecords.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/StartPage.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFDeviceModel.h"
#include "vuvidir/SFDeviceRepair.h"

namespace {

constexpr Log repairLog{"RepairViewController"};

enum RepairTestMode { succeeds = 1, fails, hasNoWiFi, hasUnfitWiFi };

class RepairMainController final : public CSGBaseMainController {
public:
    RepairMainController()
        : CSGBaseMainController({.log = repairLog,
                                 .pagebook = "Repair",
                                 .name = "Repair",
                                 .animatesSwipedAway = true,
                                 .testModes = hasUnfitWiFi}) {}

    void viewDidAppear() override {
        usage_.viewDidAppear(userInfo);
        CSGBaseMainController::viewDidAppear();
    }

private:
    enum class Final { no, yes };

    void configure(const PLSRemoteAlertConfigurationContext&) override {
        deviceImage_ = CSGDeviceImage(SFDeviceClassSpeaker, 0, userInfo.get("colorCode", std::uint8_t{0}));
    }

    std::shared_ptr<ui::ViewController> firstPage() override {
        const auto start = newPage<StartPage>(
            ui::Pagebook::startPage, StartPageValues{.whenSetupStartsElsewhere = CSGDismissReasonSetupStartedElsewhere,
                                                     .started = guard([this] { startRepair(); })});
        ui::ImageView(start->page, "imageView").setImage(deviceImage_);
        return start;
    }

    void stop() override { sfSession_ = nullptr; }

    void willDismiss(CSGDismissReason reason) override { usage_.logUsageStart(reason); }

    void startRepair() {
        if (testMode.number == hasNoWiFi) return showDoneUI(SFStatusError(kSFSetupStatusNoWiFi));
        if (testMode.number == hasUnfitWiFi) return showDoneUI(SFStatusError(kSFSetupStatusWiFiIncompatible));
        usage_.logUsageStart(UsageRecords::actionStarted);
        showProgressUI();
        if (!isInTestMode()) return _sessionStart();
        afterTestDelay(*this, 3s, [this] {
            showDoneUI(testMode.number == fails ? SFStatusError(kSFSetupStatusUnexplained) : Error());
        });
    }

    void _sessionStart() {
        repairLog.info("Start repair of %@", deviceIdentifier.value_or(Uuid()));
        sfSession_ = SFDeviceRepairProviderCreate()->makeSession();
        sfSession_->peerDevice.identifier = deviceIdentifier.value_or(Uuid());
        sfSession_->repairFlags = userInfo.get("repairFlags", std::uint32_t{0});
        sfSession_->progressHandler =
            guard([this](std::uint32_t event, const Dictionary& info) { _sessionHandleProgress(event, info); });
        sfSession_->activate();
        setIdleTimerDisabled(true);
    }

    void _sessionHandleProgress(std::uint32_t event, const Dictionary& info) {
        switch (event) {
            case SFSetupEventSetupFinished: repairLog.info("Repair completed"); return showDoneUI({});
            case SFSetupEventFinal: repairLog.info("Repair Finalized"); return showDoneUI({}, Final::yes);
            case SFSetupEventError:
                repairLog.error("### Setup failed: %@", setupFailureIn(info));
                return showDoneUI(setupFailureIn(info), Final::yes);
            default: progressPage()->handleProgressEvent(event);
        }
    }

    std::shared_ptr<ProgressPage> progressPage() {
        return pageNamed<ProgressPage>("Progress",
                                       std::vector<ProgressRow>{{{SFSetupEventWiFiStart}, "SETTING_UP_WIFI"},
                                                                {{SFSetupEventNimbrelStart}, "SETTING_UP_NIMBREL"},
                                                                {{SFSetupEventDwelloraStart}, "SETTING_UP_DWELLORA"}});
    }

    void showProgressUI() {
        repairLog.info("ShowProgressUI");
        const auto progress = progressPage();
        ui::ImageView(progress->page, "imageView").setImage(deviceImage_);
        show(progress);
    }

    // The first result stays.
    void showDoneUI(const Error& error, Final final = Final::no) {
        if (!std::exchange(isDone_, true)) {
            repairLog.info("ShowDoneUI: %@", error);
            std::vector<ResultRow> rows{{.statuses = {0}},
                                        wifiNotConnectedRow("AS_WIFI_NOT_CONNECTED_DETAIL"),
                                        wifiIncompatibleRow("AS_WIFI_INCOMPATIBLE_DETAIL"),
                                        {.statuses = {kSFStatusNotProven},
                                         .title = "REPAIR_NOT_YOURS_TITLE",
                                         .info = "REPAIR_NOT_YOURS_INFO",
                                         .button = "OK_BUTTON_TITLE",
                                         .showsInternals = true}};
            addOtherFailureRows(rows, "Done", "REPAIR_FAILED_TITLE_FORMAT", "REPAIR_FAILED_INFO");
            for (ResultRow& row : rows)
                if (!row.image) row.image = deviceImage_;
            const auto done = pageNamed<ResultPage>(resultRowFor(error.code, rows).page, rows,
                                                    setupProblemReport("TTF: Failed", "1002"));
            done->setError(error);
            show(done);
            usage_.logUsageDone(error.code);
        }
        if (final == Final::no) return;
        repairLog.info("Invalidating session");
        sfSession_ = nullptr;
        setIdleTimerDisabled(false);
    }

    ui::Image deviceImage_;
    std::unique_ptr<SFDeviceRepairSession> sfSession_;
    UsageRecords usage_{repairLog, "Repair"};
    bool isDone_ = false;
};

}  // namespace

ui::CardClasses repairCards() { return {ui::CardClasses::row<RepairMainController>("RepairMainController")}; }
