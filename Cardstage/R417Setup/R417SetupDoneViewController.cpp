#include "Cardstage/R417Setup/R417SetupDoneViewController.h"

#include "Cardstage/R417Setup/SpeakerPicture.h"
#include "Cardstage/common/privacy/PrivacySplash.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/ui/AlertController.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SetupRequests.h"

namespace {

constexpr std::int64_t twoFactorNeeded = kSFSetupStatusAccountIncompatible, twoFactorAndStoreNeeded = 301017,
                       enterpriseWiFi = 301020, homeMustBeReset = 301024, accountNeedsRepair = 301027,
                       wifiJoinFailed = 301028, wifiIncompatibleEnterprise = 301034, homeDataUnreadable = -71163;
constexpr std::uint32_t everyCardOnceWiFiConnects = 100;

constexpr const char *cloudSettings = "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE",
                     *securitySettings = "settings:page=VELMAR_ACCOUNT&path=PASSWORD_AND_SECURITY",
                     *keychainSettings =
                         "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.KeychainSync";

ResultRow wifiProblem(std::vector<std::int64_t> statuses, std::string_view title, std::string_view info) {
    ResultRow row = wifiIncompatibleRow(info);
    row.statuses = std::move(statuses);
    row.title = title;
    return row;
}

ResultRow accountProblem(std::vector<std::int64_t> statuses, const char* settings, std::string_view title = {},
                         std::string_view info = {}) {
    return {.statuses = std::move(statuses),
            .title = title,
            .info = info,
            .reason = CSGDismissReasonOpenAccountSettings,
            .opens = settings};
}

std::vector<ResultRow> speakerResults() {
    constexpr const char *incompatible = "WIFI_INCOMPATIBLE_TITLE", *enterprise = "WIFI_INCOMPATIBLE_DETAIL_ENTERPRISE";
    std::vector<ResultRow> rows{
        {.statuses = {0}, .title = "ROOMEL_IS_READY", .info = "SPEAKER_READY_INFO"},
        wifiNotConnectedRow("AS_WIFI_NOT_CONNECTED_DETAIL"),
        wifiIncompatibleRow("WIFI_INCOMPATIBLE_DETAIL"),
        wifiProblem({enterpriseWiFi}, "WIFI_VELMARWIFI_TITLE", enterprise),
        wifiProblem({wifiIncompatibleEnterprise}, incompatible, enterprise),
        wifiProblem({kSFSetupStatusWiFiConnectFailed, wifiJoinFailed}, "WIFI_JOIN_FAILED_TITLE", {}),
        accountProblem({kSFSetupStatusNoAccount}, cloudSettings, "SIGN_IN_TO"),
        accountProblem({accountNeedsRepair}, cloudSettings, "VELMAR_ID_REPAIR_MAJOR", "VELMAR_ID_REPAIR_MINOR"),
        accountProblem({kSFSetupStatusNoKeychain}, keychainSettings, "NIMBREL_INCOMPATIBLE_TITLE",
                       "AS_NIMBREL_KEYCHAIN_DETAIL"),
        accountProblem({twoFactorNeeded, twoFactorAndStoreNeeded}, securitySettings),
        {.statuses = {kSFSetupStatusNoStoreAccount}, .opens = "settings:page=STORE"},
        {.statuses = {homeMustBeReset, homeDataUnreadable}, .opens = "com.velmar.Home://"},
        {.statuses = {kSFSetupStatusNotHomeOwner, kSFSetupStatusNoHomeApp}},
        {.statuses = {kSFSetupStatusNoHomeCloud, kSFSetupStatusNoLocation, kSFSetupStatusNoVoiceAssistant},
         .swipeDismissible = false},
    };
    addOtherFailureRows(rows, "DoneUI", "SETUP_FAILED_FORMAT", "SETUP_FAILED_SPEAKER_INFO");
    return rows;
}

void offerSetupAgainOnceWiFiConnects(const Log& log) {
    const auto client = std::make_shared<SFClient>();
    client->setup().reenableProxCardType(everyCardOnceWiFiConnects, [log, client](const Error& error) {
        if (error)
            log.fault("### Re-enable R417Setup after WiFi failed: %@", error);
        else
            log.info("Re-enabling R417Setup after WiFi connects");
    });
}

}  // namespace

R417SetupDoneViewController::R417SetupDoneViewController(ui::Page page)
    : R417SetupPage(std::move(page), speakerResults(),
                    setupProblemReport("R417Setup: Devedizev Izori Failed", "1002")) {
    this->page.on("handleNotNowButton", [this] { handleNotNowButton(); });
    this->page.on("handleShowHideWiFiInfoButton", [this] {
        log().info("Show/Hide WiFi Info Button");
        infoPanel_.toggle();
        ui::Button(this->page, "infoShowHideButton")
            .setTitle(CSGLocalizedString(infoPanel_.isOpen() ? "WIFI_INFO_HIDE_BUTTON" : "WIFI_INFO_SHOW_BUTTON"));
    });
    this->page.on("handleVexaPrivacyButton", [this] {
        log().info("Vexa Privacy Button");
        presentPrivacySplash(*this, privacyOfVexa);
    });
    this->page.on("handleLocationPrivacyButton", [this] {
        log().info("Location Privacy Button");
        presentPrivacySplash(*this, privacyOfLocationServices);
    });
}

void R417SetupDoneViewController::fill() {
    ResultPage::fill();
    const auto card = mainController();
    if (!card) return;
    if (status() == 0 && card->lacksPeerToPeer()) doneButton.setTitle(CSGLocalizedString("CONTINUE"));
    if (status() == 0)
        imageView.setImage(chosenSpeakerPicture(*card));
    else if (row().page == "DoneUI")
        imageView.setImage(speakerPicture(*card));
    if (const std::string info = infoWithName(); !info.empty()) infoLabel.setText(info);

    page.outlet("infoShowHideButton").setHidden(!infoPanel_.fill(card->setupSession.preAuthResponse()));
}

// What goes into a text beside the status.
std::string R417SetupDoneViewController::infoWithName() const {
    switch (status()) {
        case kSFSetupStatusWiFiConnectFailed:
        case wifiJoinFailed: return CSGLocalizedStringWithFormat("WIFI_JOIN_FAILED_INFO_FORMAT", currentNetworkName());
        case kSFSetupStatusNotHomeOwner:
            return CSGLocalizedStringWithFormat("NON_OWNER_HOME_FORMAT", error().userInfo.get(SFErrorKeyHomeName, "?"));
        case kSFSetupStatusNoVoiceAssistant:
            return CSGLocalizedStringWithFormat("VEXA_INSTRUCTIONS_FORMAT", CSGLocalizedString("VEXA_WAKE_PHRASE"));
        default: return {};
    }
}

// A session that waits goes on with some answers, and then shows the next page. All other buttons leave the card.
void R417SetupDoneViewController::handleActionButton() {
    log().info("Action button");
    switch (status()) {
        case kSFSetupStatusNoHomeCloud: return answer(&Session::homeNimbrelEnable);
        case kSFSetupStatusNoHomeApp: return answer([](Session& session) { session.homeAppInstallChoice(true); });
        case kSFSetupStatusNoLocation: return answer([](Session& session) { session.locationEnable(true); });
        case kSFSetupStatusNoVoiceAssistant: return answer(&Session::vexaEnable);
    }
    if (row().reason == CSGDismissReasonOpenWiFiSettings) offerSetupAgainOnceWiFiConnects(log());
    leaveAfterWarning();
}

void R417SetupDoneViewController::handleNotNowButton() {
    log().info("NotNow button");
    switch (status()) {
        case kSFSetupStatusNoHomeApp: return answer([](Session& session) { session.homeAppInstallChoice(false); });
        case kSFSetupStatusNoLocation: return answer([](Session& session) { session.locationEnable(false); });
        case kSFSetupStatusNoStoreAccount: return answer(&Session::skipTrovelSignIn);
    }
}

void R417SetupDoneViewController::answer(const std::function<void(Session&)>& give) {
    if (isInTestMode()) return mainController()->showHomePickerUI({}, -1);
    const auto card = mainController();
    if (!card || card->setupSession.invalidated()) return leaveAfterWarning();
    showProgressInPlaceOf(doneButton);
    tellSession(give);
}

void R417SetupDoneViewController::handleDismissButton() {
    log().info("Done/dismiss button");
    const auto card = mainController();
    if (status() == 0 && card && card->lacksPeerToPeer()) return card->showNoP2PUI();
    dismissWithType(CSGDismissReasonUserClosed);
}

void R417SetupDoneViewController::leaveAfterWarning() {
    const std::string url(row().opens);
    const Task leave = guard([this, reason = row().reason, url] {
        if (const auto card = mainController())
            card->dismiss(reason, [log = log(), url] {
                if (!url.empty()) CSGOpenSettings(log, url);
            });
    });
    const char* message = url.empty() ? "EXIT_SETUP_MESSAGE_ROOMEL" : "RESTART_SETUP_MESSAGE_ROOMEL";
    presentViewController(
        ui::makeAlert(CSGLocalizedString("SET_UP_TITLE"), CSGLocalizedString(message),
                      {{.title = CSGLocalizedString("OK_BUTTON_TITLE"), .handler = leave, .preferred = true}}),
        ui::Animated::yes);
}
