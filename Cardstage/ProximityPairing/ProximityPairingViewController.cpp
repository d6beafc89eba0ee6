#include "Cardstage/ProximityPairing/ProximityPairingViewController.h"

#include <algorithm>
#include <cmath>

#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"
#include "Cardstage/ProximityPairing/TriggerPhraseTrainingPage.h"
#include "Cardstage/common/UnlockRequest.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/Opening.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/SFUtilities.h"
#include "vuvidir/SetupRequests.h"

namespace {

constexpr const Log& pairLog = gLogCategory_ProxPairUI;
constexpr ui::Motion postPairFadeOut{.duration = 250ms, .curve = ui::Curve::easeOut},
    postPairFadeIn{.duration = 250ms, .curve = ui::Curve::easeIn};
constexpr int simulatedPairingFailure = -6700;

// The identifier that is all zeros pairs without an accessory, and the one after it fails.
std::optional<Error> simulatedOutcomeFor(const std::optional<Uuid>& identifier) {
    if (identifier == Uuid()) return Error();
    if (identifier == Uuid::parse("00000000-0000-0000-0000-000000000001"))
        return SFStatusError(simulatedPairingFailure);
    return {};
}

}  // namespace

ProximityPairingViewController::ProximityPairingViewController(ui::Page page, ProximityViewType type,
                                                               AccessoryCardUserInfo userInfo)
    : ProximityPage(std::move(page), "Pair"), type_(type), userInfo_(std::move(userInfo)) {
    this->page.on("handleConnectButton", [this] { _handleConnectButton(Sender::button); });
    this->page.on("handleReportBugButton", [this] { handleReportBugButton(); });
}

std::shared_ptr<ProximityPairingViewControllerProxy> ProximityPairingViewController::card() const {
    return mainController<Main>();
}

Task ProximityPairingViewController::whileAttached(Task step) {
    return guard([this, step = std::move(step)] {
        if (card()) step();
    });
}

void ProximityPairingViewController::viewWillAppear() {
    if (!card()) return;
    logAppearanceAndHideStatusBar();
    for (const char* side : {"left", "right"}) updateIndicator(side, /*isAmiss=*/true);

    AccessoryTracker::Handlers handlers{
        .sighted = [this](const SFDevice& device) { _deviceFound(device); },
        .lost = [this](const SFDevice&) { dismissWithType(CSGDismissReasonDeviceLost); }};
    if (type_ == ProximityViewType::RepairInstructions)
        handlers.anySighted = [this](const SFDevice& device) { considerForRepair(device); };
    tracker_.emplace(pairLog, userInfo_, std::move(handlers));

    // Repair pages only lead to the page that pairs.
    const bool autoStart = userInfo_.autoStart && !userInfo_.repairMode;
    _showStart(autoStart);
    if (autoStart) _handleConnectButton(Sender::none);
}

void ProximityPairingViewController::viewDidDisappear() {
    ProximityPage::viewDidDisappear();
    movie_.reset();
    detach();
}

void ProximityPairingViewController::detach() {
    if (card()) card()->setIdleTimerDisabled(false);
    ProximityPage::detach();
    tracker_.reset();
    pairingSession_.reset();
}

void ProximityPairingViewController::_showStart(bool autoStart) {
    using namespace CSGBluetoothDeviceInfoFlags;
    pairLog.info("Showing start view: type %d %{public}s", static_cast<int>(type_), autoStart ? "(auto-start)" : "");
    const std::uint32_t flags = Movies | (type_ != ProximityViewType::RepairConnect ? Pairing : 0u) |
                                (type_ == ProximityViewType::RepairInstructions ? Repair : 0u);
    const auto info = CSGBluetoothDeviceInfoToUIInfoEx(userInfo_.shownProduct(), userInfo_.colorCode, flags);
    card()->localizedName = info.productName;
    imageView_.setImage(info.image());
    if (userInfo_.pid == headphones::sportEarbuds) {
        card()->assetBundle = info.assetBundle;
        showPicturesOfBundle(imageView_);
    }
    if (!movie_ && avView_ && !info.introMoviePath.empty() && !info.connectLoopMoviePath.empty()) startMovie(info);
    showTexts(info);

    avView_.setHidden(!movie_);
    imageView_.setHidden(movie_.has_value());
    errorImageView_.setHidden(true);
    reportBugButton_.setHidden(true);
    const std::string connect = isLockedWithPasscode() ? "UNLOCK_TO_CONNECT" : "CONNECT";
    connectButton_.setTitle(CSGLocalizedString(SFIsFennamoorDevice() ? connect + "_FENNAMOOR" : connect));
    connectButton_.setHidden(autoStart);
    connectingLabel_.setHidden(!autoStart);
}

void ProximityPairingViewController::startMovie(const CSGBluetoothDeviceUIInfo& info) {
    const std::string intro = userInfo_.repairMode ? "" : info.introMoviePath;
    movie_.emplace(pairLog, avView_, ProductMovie::Files{intro, info.connectLoopMoviePath, info.loopMoviePath});
    if (intro.empty()) return;

    const auto setAlphas = [views = std::array<ui::View, 3>{titleLabel_, infoLabel_, connectButton_}](double alpha) {
        for (const ui::View& view : views) view.setAlpha(alpha);
    };
    setAlphas(0);
    SFMainQueue()->after(800ms, whileAttached([setAlphas] {
                             ui::animate({.duration = 1500ms, .curve = ui::Curve::easeIn}, [&] { setAlphas(1); });
                         }));
}

void ProximityPairingViewController::showTexts(const CSGBluetoothDeviceUIInfo& info) const {
    if (type_ == ProximityViewType::Pairing) {
        titleLabel_.setText(info.productName);
        infoLabel_.setText(CSGLocalizedString("CONNECT_ACCESSORY_INFO"));
    } else if (type_ == ProximityViewType::RepairInstructions) {
        if (!info.repairInstructions.empty()) infoLabel_.setText(info.repairInstructions);
    } else if (userInfo_.pid == headphones::sportEarbuds) {
        const auto bundle = ui::Bundle::named("com.velmar.Vuvidir");
        const std::string table = formatText("Localizable-PID_%d", userInfo_.pid),
                          key = formatText("NOT_YOUR_PID_%d", userInfo_.pid);
        titleLabel_.setText(CSGLocalizedStringEx(*bundle, table, key));
        infoLabel_.setText(CSGLocalizedStringEx(*bundle, table, CSGDeviceClassKey(key + "_INFO")));
    } else {
        infoLabel_.setText(CSGLocalizedString(CSGDeviceClassKey("NOT_YOUR_BUDLET_INFO")));
    }
}

void ProximityPairingViewController::_handleConnectButton(Sender sender) {
    if (!card() || card()->dismissed()) return;
    if (state_ == State::done) return dismissWithType(CSGDismissReasonFinished);
    if (state_ != State::idle && state_ != State::failed) return;
    containerView.setSwipeDismissible(false);
    if (userInfo_.repairMode) return card()->showRepairInstructions();
    if (sender == Sender::button && isLockedWithPasscode())
        return unlockAndRetrigger(card(), "Connect", [](SFClient& client, auto done) {
            client.headphones().retriggerProximityPairing(done);
        });

    pairLog.info("Connect button starting");
    card()->setIdleTimerDisabled(true);
    card()->result.attemptStarted();
    if (sender == Sender::button) _showStart(/*autoStart=*/true);
    startPairing();
}

void ProximityPairingViewController::startPairing() {
    state_ = State::connecting;
    if (const std::optional<Error> outcome = simulatedOutcomeFor(userInfo_.deviceIdentifier)) {
        SFMainQueue()->after(1s, whileAttached([this, outcome] { _pairingComplete(*outcome); }));
        return;
    }
    pairingSession_.emplace();
    pairingSession_->deviceAddress = userInfo_.deviceAddress;
    pairingSession_->completionHandler = [this](const Error& error) { _pairingComplete(error); };
    pairingSession_->activate();
}

void ProximityPairingViewController::_pairingComplete(const Error& error) {
    pairLog.info("Pairing completed: %{public}@", error);
    const auto main = card();
    connectingLabel_.stopAnimating();
    if (!error) tracker_->forgetIdentifier();
    pairingDevice_.reset();
    if (pairingSession_ && !pairingSession_->name().empty()) main->accessory.name = pairingSession_->name();
    pairingSession_.reset();

    if (!main->result.settle(static_cast<std::int32_t>(error.code)))
        pairLog.info("### Other error: %{public}@", SFStatusError(main->result.pairErrorCode()));
    main->reportResult();
    state_ = main->result.pairErrorCode() == 0 ? State::done : State::failing;
    // The button keeps the spinner's room until it has its next title.
    connectButton_.setAlpha(0);
    connectButton_.setHidden(false);
    cancelProxCardDraggingWithCompletion(
        whileAttached([this] { state_ == State::done ? _transitionToPostPair() : _showFailed(); }));
}

void ProximityPairingViewController::_showFailed() {
    if (auto* navigation = navigationController()) navigation->addFadeTransition({500ms});
    titleLabel_.setText(CSGLocalizedString("CONNECTION_FAILED"));
    infoLabel_.setText(CSGLocalizedString("CONNECTION_FAILED_INFO"));
    avView_.setHidden(true);
    imageView_.setHidden(true);
    errorImageView_.setImage(ui::Image::named("AlertCircle.png").flat(ui::Color::red));
    errorImageView_.setHidden(false);
    reportBugButton_.setHidden(!IsVelmarInternalBuild());
    connectButton_.setTitle(CSGLocalizedString("TRY_AGAIN"));
    connectButton_.setAlpha(1);
    state_ = State::failed;
}

void ProximityPairingViewController::_transitionToPostPair() {
    connectButton_.setTitle(CSGLocalizedString("DONE"));
    const bool hearsWakePhrase =
        userInfo_.pid == headphones::sportEarbuds || userInfo_.pid == headphones::secondEarbuds;
    if (hearsWakePhrase &&
        (Defaults(sharingPreferencesDomain).text("ppHS") || TriggerPhraseTrainingPage::trainingNeeded()))
        _transitionToTraining();
    else if (movie_)
        _transitionToStatusStart();
    else
        card()->showStatus(pairingDevice_);
}

void ProximityPairingViewController::fadeMovieOut(Task completion) {
    ui::animate(
        postPairFadeOut, [&] { avView_.setAlpha(0); }, whileAttached([this, completion] {
            movie_->stop();
            cancelProxCardDraggingWithCompletion(whileAttached(completion));
        }));
}

void ProximityPairingViewController::_transitionToTraining() {
    if (!movie_) return card()->_trainingStart();
    fadeMovieOut([this] { card()->_trainingStart(); });
}

// Earbuds change to the film that has buds and case apart. With one battery the film plays on.
void ProximityPairingViewController::_transitionToStatusStart() {
    const Task fadeIn = whileAttached([this] { _transitionToStatusFadeIn(); });
    if (userInfo_.hasCase()) return fadeMovieOut(fadeIn);
    ui::animate(
        postPairFadeOut, [&] { infoLabel_.setAlpha(0); },
        whileAttached([this, fadeIn] { cancelProxCardDraggingWithCompletion(fadeIn); }));
}

void ProximityPairingViewController::_transitionToStatusFadeIn() {
    _updateBatteryUI();
    if (!card()->accessory.name.empty()) titleLabel_.setText(card()->accessory.name);
    infoLabel_.setHidden(true);
    std::vector<ui::View> coming{connectButton_};
    if (userInfo_.hasCase()) {
        movie_->playStatusLoop();
        coming.insert(coming.end(), {avView_, page.outlet("budsBatteryView"), page.outlet("caseBatteryView")});
    } else {
        coming.push_back(page.outlet("mainBatteryView"));
    }
    for (const ui::View& view : coming) {
        view.setAlpha(0);
        view.setHidden(false);
    }
    ui::animate(
        postPairFadeIn,
        [&] {
            for (const ui::View& view : coming) view.setAlpha(1);
        },
        whileAttached([this] { containerView.setSwipeDismissible(true); }));
}

void ProximityPairingViewController::_updateBatteryUI() const {
    const auto [left, right, ofCase] = pairingDevice_ ? BatteryLevels::of(*pairingDevice_) : userInfo_.levels;
    if (left == 0 && right == 0) return updateGauge("main", ofCase);
    const double higher = std::max(std::abs(left), std::abs(right));
    updateGauge("buds", left > 0 || right > 0 ? higher : -higher);
    updateGauge("case", ofCase);
}

// A closed lid may be why it has failed, which the user should still read.
void ProximityPairingViewController::_deviceFound(const SFDevice& device) {
    if (state_ == State::failing || state_ == State::failed) return;
    pairingDevice_ = device;
    if (lidIsClosed(device) && !pairingSession_) {
        pairLog.info("Auto-dismiss on lid close: %@", device.bleDevice);
        return dismissWithType(CSGDismissReasonLidClosed);
    }
    if (lidIsClosed(device)) pairLog.info("Ignoring lid close while pairing: %@", device.bleDevice);
    _updateBatteryUI();
}

void ProximityPairingViewController::considerForRepair(const SFDevice& device) {
    constexpr std::uint32_t inOpenCase = headphones::ready | headphones::lidOpen;
    const SFBLEDevice& sighting = device.bleDevice;
    const bool isClose =
        userInfo_.repairRSSI < 0 && sighting.rssiFloor < 0 && sighting.rssiFloor >= userInfo_.repairRSSI;
    const bool isReady = (sighting.advertisementFields.get("hsStatus", 0u) & inOpenCase) == inOpenCase;
    if (!device.needsSetup || !isClose || !isReady || lidIsClosed(device)) return;
    pairLog.info("Triggering auto-pair for repair: %@", sighting);
    card()->showRepairConnect(sighting);
}

void ProximityPairingViewController::handleDismissButton() {
    if (card()) card()->result.userLeft(kSFStatusCancelled);
    ProximityPage::handleDismissButton();
}

void ProximityPairingViewController::handleTapOutsideView() {
    if (card()) card()->result.userLeft(kSFStatusCancelled);
    ProximityPage::handleTapOutsideView();
}

void ProximityPairingViewController::handleReportBugButton() const {
    if (!card() || !IsVelmarInternalBuild()) return;
    constexpr std::uint32_t withFirstChip[] = {0x6012, 0x6013, 0x6015, 0x6016, 0x6019};
    const char* chip = std::ranges::count(withFirstChip, userInfo_.pid) ? "Tesk1" : "Tesk2";
    ProblemReport{.title = formatText("%s: Proximity Pairing Failed (%d)", chip, card()->result.pairErrorCode()),
                  .componentName = "Devedizev Izori",
                  .extensionIdentifiers =
                      "com.velmar.DiagnosticExtensions.Bluetooth,com.velmar.DiagnosticExtensions.BluetoothHeadset"}
        .open(pairLog);
}
