/*
 * Runs the pairing page from the connect button to a failure notice, a training page or the
 * battery status. state_ steers it: an attempt can begin from idle or failed, while unlocking,
 * connecting and failing turn further taps away. A real session and a simulated outcome both end
 * in _pairingComplete, which settles the result on the card and then picks the path. Delayed steps
 * and animation endings are wrapped in whileAttached, because the page may be detached before they
 * run.
 */
#include "Cardstage/ProximityPairing/ProximityPairingViewController.h"

#include <algorithm>
#include <cmath>

#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"
#include "Cardstage/ProximityPairing/TriggerPhraseTrainingPage.h"
#include "Cardstage/common/UnlockRequest.h"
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
    // Empty means that nothing is simulated and a real session runs, which differs from the
    // Error() above, a simulated success. A missing identifier equals neither Uuid and ends here
    // too.
    return {};
}

}  // namespace

ProximityPairingViewController::ProximityPairingViewController(ui::Page page, AccessoryCardUserInfo userInfo)
    : AccessoryPage(std::move(page), std::move(userInfo), CSGBluetoothDeviceInfoFlags::Pairing) {
    // The parameter page hides the member of that name and has already been moved from, so this->
    // is needed.
    this->page.on("handleConnectButton", [this] { _handleConnectButton(Sender::button); });
    this->page.on("handleReportBugButton", [this] { handleReportBugButton(); });
}

Task ProximityPairingViewController::whileAttached(Task step) {
    return guard([this, step = std::move(step)] {
        // The card is looked up when the step runs, not when it is wrapped, so a detachment in
        // between turns the step into nothing.
        if (card()) step();
    });
}

void ProximityPairingViewController::viewWillAppear() {
    AccessoryPage::viewWillAppear();
    // Sender::none skips both the passcode question and the redraw, which are tied to a press of
    // the button.
    if (userInfo.autoStart) _handleConnectButton(Sender::none);
}

void ProximityPairingViewController::detach() {
    // This has to come before the base detach, which takes the card away; an attempt cut short
    // would otherwise leave the idle timer disabled.
    if (card()) card()->setIdleTimerDisabled(false);
    AccessoryPage::detach();
    // The session's completion handler holds a bare this and uses card() without a check, so the
    // session is dropped along with the attachment.
    pairingSession_.reset();
}

void ProximityPairingViewController::_showStart(bool autoStart) {
    // Noted before the base call so that the texts fade in only when that call brings the film,
    // and not when a retry draws the start again.
    const bool isFirst = !movie_;
    AccessoryPage::_showStart(autoStart);
    if (isFirst && movie_) fadeTextsIn();
    titleLabel.setText(product_.productName);
    infoLabel.setText(CSGLocalizedString("CONNECT_ACCESSORY_INFO"));
    errorImageView_.setHidden(true);
    reportBugButton_.setHidden(true);
    // Button and connecting label trade places: one of them is visible at a time.
    connectButton.setHidden(autoStart);
    connectingLabel_.setHidden(!autoStart);
}

// After the film has begun.
void ProximityPairingViewController::fadeTextsIn() {
    const auto setAlphas = [views = std::array<ui::View, 3>{titleLabel, infoLabel, connectButton}](double alpha) {
        for (const ui::View& view : views) view.setAlpha(alpha);
    };
    setAlphas(0);
    // The texts are fully visible 2.3 s after the start, 800 ms of waiting plus 1500 ms of fading.
    // The lambda owns its copies of the views because this function has returned by then.
    SFMainQueue()->after(800ms, whileAttached([setAlphas] {
                             ui::animate({.duration = 1500ms, .curve = ui::Curve::easeIn}, [&] { setAlphas(1); });
                         }));
}

void ProximityPairingViewController::_handleConnectButton(Sender sender) {
    if (!card() || card()->dismissed()) return;
    if (state_ == State::done) return dismissWithType(CSGDismissReasonFinished);
    // Taps during unlocking, connecting or failing end here, so two attempts never overlap.
    if (state_ != State::idle && state_ != State::failed) return;
    containerView.setSwipeDismissible(false);
    if (sender == Sender::button && isLockedWithPasscode()) {
        state_ = State::unlocking;
        return unlockAndRetrigger(
            card(), "Connect", [](SFClient& client, auto done) { client.headphones().retriggerProximityPairing(done); },
            whileAttached([this] {
                // Without the return to idle, the state test above would ignore the next press.
                state_ = State::idle;
                containerView.setSwipeDismissible(true);
                _showStart(/*autoStart=*/false);
            }));
    }

    pairLog.info("Connect button starting");
    card()->setIdleTimerDisabled(true);
    card()->result.attemptStarted();
    if (sender == Sender::button) _showStart(/*autoStart=*/true);
    startPairing();
}

void ProximityPairingViewController::startPairing() {
    state_ = State::connecting;
    unlocks_.cancel();  // the button gets other titles
    if (const std::optional<Error> outcome = simulatedOutcomeFor(userInfo.deviceIdentifier)) {
        // No session exists on this path, which is why _pairingComplete tests pairingSession_
        // before reading a name from it.
        SFMainQueue()->after(1s, whileAttached([this, outcome] { _pairingComplete(*outcome); }));
        return;
    }
    pairingSession_.emplace();
    pairingSession_->deviceAddress = userInfo.deviceAddress;
    pairingSession_->completionHandler = [this](const Error& error) { _pairingComplete(error); };
    // Activated last, so that the address and the handler are in place before any completion can
    // arrive.
    pairingSession_->activate();
}

void ProximityPairingViewController::_pairingComplete(const Error& error) {
    pairLog.info("Pairing completed: %{public}@", error);
    const auto main = card();
    main->setIdleTimerDisabled(false);
    connectingLabel_.stopAnimating();
    if (error)
        tracker_.reset();  // a failure stays until it is read
    else
        follow(AccessoryTracker::Follows::justPaired);
    // Battery levels seen before the end of pairing are forgotten; until _deviceFound stores a new
    // device, _updateBatteryUI falls back on userInfo.levels.
    pairingDevice_.reset();
    // The name must be read before the session is reset. An empty one leaves the known name alone,
    // and _transitionToStatusFadeIn later uses the result as the title.
    if (pairingSession_ && !pairingSession_->name().empty()) main->accessory.name = pairingSession_->name();
    pairingSession_.reset();

    if (!main->result.settle(static_cast<std::int32_t>(error.code)))
        pairLog.info("### Other error: %{public}@", SFStatusError(main->result.pairErrorCode()));
    main->reportResult();
    // The settled code decides, not the error passed in: 0 is done, anything else is failing. It
    // is set before the drag is cancelled because the step after that chooses its path by state_.
    state_ = main->result.pairErrorCode() == 0 ? State::done : State::failing;
    // The button keeps the spinner's room until it has its next title.
    connectButton.setAlpha(0);
    connectButton.setHidden(false);
    cancelProxCardDraggingWithCompletion(
        whileAttached([this] { state_ == State::done ? _transitionToPostPair() : _showFailed(); }));
}

void ProximityPairingViewController::_showFailed() {
    if (auto* navigation = navigationController()) navigation->addFadeTransition({500ms});
    titleLabel.setText(CSGLocalizedString("CONNECTION_FAILED"));
    infoLabel.setText(CSGLocalizedString("CONNECTION_FAILED_INFO"));
    avView.setHidden(true);
    imageView.setHidden(true);
    errorImageView_.setImage(ui::Image::named("AlertCircle.png").flat(ui::Color::red));
    errorImageView_.setHidden(false);
    reportBugButton_.setHidden(!IsVelmarInternalBuild());
    connectButton.setTitle(CSGLocalizedString("TRY_AGAIN"));
    connectButton.setAlpha(1);
    // Only from here on does the button start another attempt; while failing it was ignored.
    state_ = State::failed;
}

void ProximityPairingViewController::_transitionToPostPair() {
    connectButton.setTitle(CSGLocalizedString("DONE"));
    // Training takes precedence over the status, but just for these two products. The others go on
    // to the film's status view or, with no film, straight to showStatus.
    const bool hearsWakePhrase = userInfo.pid == headphones::sportEarbuds || userInfo.pid == headphones::secondEarbuds;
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
        postPairFadeOut, [&] { avView.setAlpha(0); }, whileAttached([this, completion] {
            movie_->stop();
            // Wrapped once more, since the page can also be detached between the end of the fade
            // and the end of the drag.
            cancelProxCardDraggingWithCompletion(whileAttached(completion));
        }));
}

void ProximityPairingViewController::_transitionToTraining() {
    // fadeMovieOut uses movie_ unchecked, so a page without a film must skip it.
    if (!movie_) return card()->_trainingStart();
    fadeMovieOut([this] { card()->_trainingStart(); });
}

// Earbuds change to the film that has buds and case apart. With one battery the film plays on.
void ProximityPairingViewController::_transitionToStatusStart() {
    const Task fadeIn = whileAttached([this] { _transitionToStatusFadeIn(); });
    if (userInfo.hasCase()) return fadeMovieOut(fadeIn);
    ui::animate(
        postPairFadeOut, [&] { infoLabel.setAlpha(0); },
        whileAttached([this, fadeIn] { cancelProxCardDraggingWithCompletion(fadeIn); }));
}

void ProximityPairingViewController::_transitionToStatusFadeIn() {
    // The gauges are filled while their views are still to be faded in, so old levels don't show
    // first.
    _updateBatteryUI();
    if (!card()->accessory.name.empty()) titleLabel.setText(card()->accessory.name);
    infoLabel.setHidden(true);
    std::vector<ui::View> coming{connectButton};
    if (userInfo.hasCase()) {
        movie_->playStatusLoop();
        coming.insert(coming.end(), {avView, page.outlet("budsBatteryView"), page.outlet("caseBatteryView")});
    } else {
        coming.push_back(page.outlet("mainBatteryView"));
    }
    for (const ui::View& view : coming) {
        // Made transparent before being unhidden, otherwise the views would appear at full
        // strength ahead of the fade.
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
    const auto [left, right, ofCase] = pairingDevice_ ? BatteryLevels::of(*pairingDevice_) : userInfo.levels;
    // With both buds at 0 the third level is drawn in the main gauge, the one that fades in for a
    // product without a case.
    if (left == 0 && right == 0) return updateGauge("main", ofCase);
    const double higher = std::max(std::abs(left), std::abs(right));
    // One gauge stands for both buds, with the larger size and a positive sign if either is
    // positive: 0.6 and -0.8 give 0.8, while -0.6 and -0.8 give -0.8.
    updateGauge("buds", left > 0 || right > 0 ? higher : -higher);
    updateGauge("case", ofCase);
}

void ProximityPairingViewController::_deviceFound(const SFDevice& device) {
    pairingDevice_ = device;
    // A closed lid gets the base treatment only when no session is running; during one it is
    // logged and just the gauges are refreshed.
    if (!pairingSession_ && lidIsClosed(device)) return AccessoryPage::_deviceFound(device);
    if (lidIsClosed(device)) pairLog.info("Ignoring lid close while pairing: %@", device.bleDevice);
    _updateBatteryUI();
}

void ProximityPairingViewController::handleReportBugButton() const {
    if (!card() || !IsVelmarInternalBuild()) return;
    constexpr std::uint32_t withFirstChip[] = {0x6012, 0x6013, 0x6015, 0x6016, 0x6019};
    // A pid outside the list, even an unknown one, counts as Tesk2. For pid 0x6013 and a settled
    // code of -6700 the title reads "Tesk1: Proximity Pairing Failed (-6700)".
    const char* chip = std::ranges::count(withFirstChip, userInfo.pid) ? "Tesk1" : "Tesk2";
    ProblemReport{.title = formatText("%s: Proximity Pairing Failed (%d)", chip, card()->result.pairErrorCode()),
                  .componentName = "Devedizev Izori",
                  .extensionIdentifiers =
                      "com.velmar.DiagnosticExtensions.Bluetooth,com.velmar.DiagnosticExtensions.BluetoothHeadset"}
        .open(pairLog);
}
