#include "Cardstage/QuolmSetup/QuolmSetupPages.h"

#include "Cardstage/common/UnlockRequest.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/metrics/Metrics.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/ui/Locale.h"
#include "platform/values/Text.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/SetupRequests.h"
#include "vuvidir/setup/SetupEvents.h"

namespace {

constexpr std::uint64_t allHardwareButtonEvents = 17;

// "About 5 minutes"; a time that is not known yet is negative.
std::string remainingTime(double seconds) {
    if (!(seconds >= 0)) return CSGLocalizedString("ESTIMATING");
    const Duration remaining = std::chrono::seconds(metrics::clampTo<std::int32_t>(seconds));
    return CSGLocalizedStringWithFormat("QUOLM_SETUP_ABOUT_FORMAT", ui::Locale::current().duration(remaining));
}

std::vector<ResultRow> phoneSetupResults() {
    std::vector<ResultRow> rows{
        {.statuses = {0}, .image = ResultPage::successSign()},
        {.statuses = {kSFSetupStatusNoWiFi},
         .title = "SETUP_FAILED_FORMAT",
         .info = "QUOLM_SETUP_FAILED_NO_WIFI",
         .button = "OK_BUTTON_TITLE",
         .showsInternals = true},
        {.statuses = {kSFSetupStatusNoAccount},
         .title = "SETUP_FAILED_FORMAT",
         .info = "QUOLM_SETUP_FAILED_NO_ACCOUNT",
         .button = "OK_BUTTON_TITLE",
         .showsInternals = true},
    };
    addOtherFailureRows(rows, "Done", "SETUP_FAILED_FORMAT", "QUOLM_SETUP_FAILED_INFO");
    return rows;
}

// Puts the name, in bold, in the place that the text has for it.
ui::AttributedText withAccount(std::string text, const std::string& name) {
    constexpr std::string_view place = "<BOLD_VELMAR_ID>";
    const std::size_t found = text.find(place);
    if (found == text.npos) return {std::move(text), {}};
    const std::string quoted = CSGLocalizedStringWithFormat("QUOTED_STRING", name);
    const std::size_t start = toCodePoints(text.substr(0, found)).size();
    text.replace(found, place.size(), quoted);
    return {std::move(text), {{.start = start, .length = toCodePoints(quoted).size(), .font = ui::Font{.bold = true}}}};
}

}  // namespace

std::string OtherDevice::text(std::string_view key) const {
    return CSGLocalizedString(CSGDeviceClassKeyEx(key, otherDeviceClassCode));
}

std::string OtherDevice::textForBoth(std::string_view key) const { return text(CSGDeviceClassKey(key)); }

ui::Image OtherDevice::image() const {
    return CSGDeviceImage(otherDeviceClassCode, otherDeviceModelCode, otherDeviceColorCode);
}

QuolmSetupStartViewController::QuolmSetupStartViewController(ui::Page page, OtherDevice other, Task showWiFi,
                                                             Task sessionStart)
    : StartPage(std::move(page), {.whenSetupStartsElsewhere = CSGDismissReasonSetupStartedElsewhere}),
      other_(other),
      showWiFi_(std::move(showWiFi)),
      sessionStart_(std::move(sessionStart)) {}

void QuolmSetupStartViewController::viewWillAppear() {
    StartPage::viewWillAppear();
    ui::Label(page, "titleLabel").setText(other_.text("QUOLM_SETUP_START_TITLE"));
    ui::ImageView(page, "imageView").setImage(other_.image());
    showWhatLockAllows();
    unlocks_ = observeUnlock([this] { showWhatLockAllows(); });
    if (autoStart) handleStartButton();
    autoStart = false;
}

void QuolmSetupStartViewController::showWhatLockAllows() {
    const bool locked = isLockedWithPasscode();
    ui::Button(page, "startButton")
        .setTitle(CSGLocalizedString(locked ? "QUOLM_SETUP_UNLOCK_TO_CONTINUE" : "QUOLM_SETUP_CONTINUE"));
    const ui::Label infoLabel(page, "infoLabel");
    myVelmarID_ = locked ? "" : Facts().get(facts::accountName);
    if (myVelmarID_.empty()) return infoLabel.setText(other_.text("QUOLM_SETUP_START_INFO"));
    const bool isAddress = myVelmarID_.find('@') != myVelmarID_.npos;
    infoLabel.setAttributedText(withAccount(other_.text("QUOLM_SETUP_START_INFO_VELMAR_ID"),
                                            isAddress ? myVelmarID_ : SFLocalizePhoneNumber(myVelmarID_)));
}

void QuolmSetupStartViewController::start() {
    if (!autoStart) {
        const bool wifiIsOn = Facts().get(facts::wifi);
        log().info("Start: WiFi %{public}s", wifiIsOn ? "on" : "off");
        if (!wifiIsOn) {
            armAgain();
            return showWiFi_();
        }
    }
    if (!isLockedWithPasscode()) {
        unlocks_.cancel();  // it names no account after the user has agreed
        return sessionStart_();
    }
    unlockAndRetrigger(
        mainController(), "Start", [](SFClient& client, auto done) { client.setup().retriggerProximitySetup(done); },
        guard([this] { armAgain(); }));
}

QuolmSetupWiFiViewController::QuolmSetupWiFiViewController(ui::Page page, Task turnedOn)
    : QuolmSetupBaseViewController(std::move(page), "WiFi"), turnedOn_(std::move(turnedOn)) {
    this->page.on("handleContinueButton", [this] { handleContinueButton(); });
    ui::ImageView(this->page, "imageView").setImage(ui::Image::named("WiFiAppIcon.png").asAppIcon());
}

void QuolmSetupWiFiViewController::handleContinueButton() {
    log().info("WiFi Continue button");
    if (!continueButton_.enabled()) return;
    continueButton_.setEnabled(false);
    log().info("WiFi powering on");
    if (const Error error = Facts().set(facts::wifi, true).error()) log().error("### WiFi power failed: %@", error);
    log().info("WiFi start reachability");
    turnedOn_();
}

QuolmSetupFinishViewController::QuolmSetupFinishViewController(ui::Page page, const OtherDevice& other)
    : QuolmSetupBaseViewController(
          std::move(page),
          {{{SFSetupEventSetupResumed}, CSGDeviceClassKeyEx("QUOLM_SETUP_FINISH_TITLE", other.otherDeviceClassCode)},
           {{SFSetupEventSetupPeerSWUpdate}, "WAITING_FOR_SOFTWARE_UPDATE"}},
          "Finish", "titleLabel") {
    ui::Label(this->page, "titleLabel").setText(other.text("QUOLM_SETUP_FINISH_TITLE"));
    ui::Label(this->page, "infoLabel").setText(other.textForBoth("QUOLM_SETUP_FINISH_TRANSFER"));
    ui::ImageView(this->page, "imageView").setImage(other.image());
}

void QuolmSetupFinishViewController::viewWillAppear() {
    ProgressPage::viewWillAppear();
    if (const auto main = mainController())
        main->_remoteViewControllerProxy->setDesiredHardwareButtonEvents(allHardwareButtonEvents);
}

void QuolmSetupFinishViewController::viewDidDisappear() {
    ProgressPage::viewDidDisappear();
    if (const auto main = mainController())
        main->_remoteViewControllerProxy->setDesiredHardwareButtonEvents(main->desiredHomeButtonEvents());
}

QuolmSetupBackupSyncViewController::QuolmSetupBackupSyncViewController(ui::Page page, const OtherDevice& other,
                                                                       Task willHide)
    : CSGBaseViewController(std::move(page), "BackupSync"), other_(other) {
    ui::ImageView(this->page, "imageView").setImage(other.image());
    this->page.on("handleHideButton", [this, willHide = std::move(willHide)] {
        log().info("BackupSync Hide button");
        willHide();
        dismissWithType(CSGDismissReasonUserClosed);
    });
}

void QuolmSetupBackupSyncViewController::handleProgressEvent(std::uint32_t event, const Dictionary& info) {
    log().info("BackupSync Progress: %{public}s %@", SFDeviceSetupProgressEventToString(event), info);
    if (std::exchange(lastProgressEvent_, event) != event) {
        if (event == SFSetupEventSyncProgress)
            showTexts(CSGLocalizedString("QUOLM_SETUP_SYNC_TITLE"), CSGLocalizedString("QUOLM_SETUP_SYNC_INFO"));
        else
            showTexts(CSGLocalizedString("QUOLM_SETUP_BACKUP_TITLE"), other_.textForBoth("QUOLM_SETUP_BACKUP_INFO"));
    }
    const double progress = info.get(kSFSetupProgressKey, 0.0);
    ui::Bar(page, "progressBar").setProgress(progress > 0 ? std::min(progress, 1.0) : 0);
    ui::Label(page, "progressLabel")
        .setText(CSGLocalizedStringWithFormat("QUOLM_SETUP_REMAINING_SECONDS_FORMAT",
                                              remainingTime(info.get(kSFSetupRemainingSecondsKey, 0.0))));
}

void QuolmSetupBackupSyncViewController::showTexts(const std::string& title, const std::string& info) const {
    ui::Label(page, "titleLabel").setText(title);
    ui::Label(page, "infoLabel").setText(info);
}

QuolmSetupDoneViewController::QuolmSetupDoneViewController(ui::Page page, const OtherDevice& other, bool namesAccount)
    : ResultPage(std::move(page), phoneSetupResults(),
                 setupProblemReport("PhoneSetup: Devedizev Izori Failed", "1003")),
      successTitle_(other.text("QUOLM_SETUP_FINISH_TITLE")),
      successInfo_(other.text(namesAccount ? "QUOLM_SETUP_FINISH_INFO" : "QUOLM_SETUP_FINISH_INFO_NO_ID")) {}

void QuolmSetupDoneViewController::fill() {
    ResultPage::fill();
    if (error()) return imageView.setImage(failureSign());
    titleLabel.setText(successTitle_);
    infoLabel.setText(successInfo_);
}
