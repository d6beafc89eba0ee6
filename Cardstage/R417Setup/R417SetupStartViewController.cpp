/*
 * Presents the speaker, starts its setup on request and can fetch the speaker's details
 * beforehand. A start comes from the button or from the card's autoStart value, and goes to a
 * shortcut or to the session. For the details, info_ moves from none to requested to known while
 * the session runs up to pre-auth and pauses; its response then fills the panel. The timer that
 * reveals the info button is armed on appearing and cancelled by a start or by leaving the page.
 */
#include "Cardstage/R417Setup/R417SetupStartViewController.h"

#include "Cardstage/R417Setup/PageShortcuts.h"
#include "Cardstage/common/UnlockRequest.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/plinthos/Display.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/ui/Animation.h"
#include "platform/ui/Feedback.h"

namespace {

// A speaker that reports no version counts as 0, so its info button stays hidden.
constexpr std::uint8_t firstVersionWithInfo = 10;
constexpr Duration infoRevealDelay = 8s, infoRevealDelayInTest = 1s, spinnerDelay = 2s;

}  // namespace

R417SetupStartViewController::R417SetupStartViewController(ui::Page page)
    : R417SetupPage(std::move(page),
                    StartPageValues{.whenSetupStartsElsewhere = CSGDismissReasonSetupStartedElsewhere}),
      infoRevealTimer_(Program::current().mainQueue, [this] { revealInfoButton(); }) {
    this->page.on("handleInfoButton", [this] { handleInfoButton(); });
}

void R417SetupStartViewController::viewWillAppear() {
    StartPage::viewWillAppear();
    const auto main = mainController();
    if (!main) return;

    using namespace CSGBluetoothDeviceInfoFlags;
    const CSGBluetoothDeviceUIInfo speaker =
        CSGBluetoothDeviceInfoToUIInfoEx(0, main->deviceColorCode == 1 ? 1 : 2, Pairing | Movies | Roomel);
    ui::ImageView(page, "imageView").setImage(speaker.image());
    main->assetBundle = speaker.assetBundle;

    titleStartButton();
    // The title depends on the lock, so it is set again after an unlock; otherwise it would go on
    // asking for one.
    unlocks_ = observeUnlock([this] { titleStartButton(); });
    // An automatic start makes neither sound nor haptic. It runs before started() is asked below,
    // so that the info button is not offered for a setup already on its way.
    if (main->userInfo.get("autoStart", 0) != 0)
        handleStartButton();
    else if (Defaults(sharingPreferencesDomain).integer("saRoomelHaptic").value_or(0) != 0)
        ui::playHaptic(ui::Haptic::success);
    else
        ui::playSound("RoomelSetupSource1.sound");

    if (!speaker.introMoviePath.empty()) showIntro(speaker.introMoviePath);
    if (!started() && main->userInfo.get("osVersion", std::uint8_t{0}) >= firstVersionWithInfo)
        infoRevealTimer_.arm(isInTestMode() ? infoRevealDelayInTest : infoRevealDelay);
}

void R417SetupStartViewController::titleStartButton() {
    startButton_.setTitle(CSGLocalizedString(isLockedWithPasscode() ? "UNLOCK_TO_SET_UP" : "SETUP_START_BUTTON"));
}

void R417SetupStartViewController::showIntro(const std::string& moviePath) {
    log().info("Movie start");
    // Held in a member so that viewDidDisappear() can pause it and let it go.
    moviePlayer_ = std::make_shared<ui::Player>(Path(moviePath));
    const ui::MediaPlayerView movieView{page, "movieView"};
    movieView.setPlayer(moviePlayer_);
    movieView.setHidden(false);
    page.outlet("imageView").setHidden(true);
    moviePlayer_->play();

    const ui::View appearing[] = {page.outlet("titleLabel"), startButton_};
    // Hidden before the animation so that they fade in over the movie: they begin at 0.7 s and are
    // fully visible at 2.2 s.
    for (const ui::View& view : appearing) view.setAlpha(0);
    ui::animate({.duration = 1500ms, .delay = 700ms, .curve = ui::Curve::easeIn}, [&] {
        for (const ui::View& view : appearing) view.setAlpha(1);
    });
}

void R417SetupStartViewController::viewDidDisappear() {
    StartPage::viewDidDisappear();
    // Keeps the button from being revealed on a page that has gone.
    infoRevealTimer_.cancel();
    if (moviePlayer_) moviePlayer_->pause();
    ui::MediaPlayerView(page, "movieView").setPlayer(nullptr);
    moviePlayer_ = nullptr;
}

void R417SetupStartViewController::start() {
    // Once setup runs, the session must not pause for the details, so the button is no longer
    // revealed.
    infoRevealTimer_.cancel();
    hideProgressInPlaceOf(startButton_);
    // A start that leaves the page within two seconds shows no spinner, as the task does nothing
    // once the page is out of its window.
    Program::current().mainQueue->after(spinnerDelay, guard([this] {
                                            if (!isInWindow()) return;
                                            log().info("Start taking a while");
                                            showProgressInPlaceOf(startButton_);
                                        }));
    const auto main = mainController();
    // A shortcut that is taken replaces the session's start.
    if (!main || r417::takeShortcut(*main)) return;
    log().info("Wake phrase is bypassed for 300 s");
    main->sessionStart();
}

void R417SetupStartViewController::handleDeviceSetupNotification(const Dictionary& userInfo) {
    // After a request for the details this page has activated the session itself, and that must
    // not count as a setup started elsewhere.
    if (info_ == Info::none) StartPage::handleDeviceSetupNotification(userInfo);
}

void R417SetupStartViewController::revealInfoButton() {
    // Made transparent before it is unhidden, so it does not flash up before the fade.
    infoButton_.setAlpha(0);
    infoButton_.setHidden(false);
    ui::animate({.duration = 500ms, .curve = ui::Curve::easeOut}, [this] { infoButton_.setAlpha(1); });
}

void R417SetupStartViewController::handleInfoButton() {
    log().info("Info button");
    const auto main = mainController();
    if (!main) return;
    // In test mode the panel opens without a request, with whatever response the session has.
    if (info_ == Info::known || isInTestMode()) {
        infoPanel_.fill(main->setupSession.preAuthResponse());
        infoPanel_.toggle();
        // Chosen after the toggle, since isOpen() then tells the new state.
        infoButton_.setTitle(
            CSGLocalizedString(infoPanel_.isOpen() ? "WIFI_INFO_HIDE_BUTTON" : "WIFI_INFO_SHOW_BUTTON"));
        return;
    }
    if (info_ == Info::requested) return log().info("PreAuth not finished yet");
    if (started()) return;  // the session must not pause any more

    log().info("Requesting PreAuth info");
    // State, handler and pause are all set before activate(), so nothing the activation sets off
    // can find them missing.
    info_ = Info::requested;
    main->setupSession.preAuthHandler = guard([this] { preAuthFinished(); });
    main->setupSession.pauseAfterPreAuth = true;
    main->setupSession.activate();
    showProgressInPlaceOf(startButton_);
}

void R417SetupStartViewController::preAuthFinished() {
    const auto main = mainController();
    if (!main || !isInWindow()) return;
    log().info("Request PreAuth completed");
    // Must precede the call of handleInfoButton() below, which would otherwise see a pending
    // request and only log it. With the state known, that call fills and opens the panel.
    info_ = Info::known;
    if (!main->setupSession.preAuthResponse().contains(kSFPreAuthWiFiAddress)) log().error("### No WiFi MAC address");
    hideProgressInPlaceOf(startButton_);
    handleInfoButton();
}
