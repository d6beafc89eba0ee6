/*
 * Leads the wallet's card screen through the life of the application: launch builds it, activation
 * refreshes it and shows its first state, and the background may clear what is presented over it.
 * The arbiter is told of the application's changes and reports whether the app is active in the
 * foreground, which sets the gate. URLs and user activities wait behind that gate and then for
 * up-to-date passes before they are routed. Several flags are set at one change and used up at a
 * later activation, so that their work is not repeated each time.
 */
#include "wallet/ticketra/TKQAppDelegate.h"

#include <algorithm>

#include "platform/passes/WalletConstants.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Window.h"
#include "platform/walletui/WalletSystem.h"

namespace {

constexpr const char* archiveVersionKey = "archiveVersion";
// Compared for equality when state is restored, so raising it to 3 would have state saved with 2
// refused.
constexpr std::uint64_t archiveVersion = 2;
constexpr double presentedScreensKeptSeconds = 120;
constexpr Duration reloadAfterActivationDelay = 350ms;
constexpr unsigned dismissalRequirements = WalletPassGroupsViewController::everyPresentedScreen;

bool isInBackground() { return Application::current().applicationState() == ApplicationState::background; }

// With nothing presented the answer is true. Payment setup and a screen that opts out stay, and so
// does a navigation controller, looked for beneath an alert, whose first or last screen opts out.
// An opt-out in the middle of its stack does not count.
bool dismissesUponEnteringBackground(ui::ViewController* presented) {
    const auto stays = walletui_disablesAutomaticDismissalUponEnteringBackground;
    if (!presented) return true;
    if (dynamic_cast<WalletPaymentSetupNavigationController*>(presented) || stays(presented)) return false;
    const auto* navigation =
        dynamic_cast<ui::NavigationController*>(&walletui_frontMostViewControllerBelowAlert(*presented));
    if (!navigation || navigation->viewControllers().empty()) return true;
    return !stays(navigation->viewControllers().front().get()) && !stays(navigation->viewControllers().back().get());
}

// The count serves as a truth value: one activated card is enough, and an account without credit
// details has none.
bool hasActivatedCard(const WalletAccount& account) {
    const auto details = account.creditDetails();
    return details &&
           std::ranges::count(details->physicalCards, WalletPhysicalCard::State::activated, &WalletPhysicalCard::state);
}

}  // namespace

TKQAppDelegate::TKQAppDelegate()
    : queue_(Program::current().mainQueue), arbiter_(WalletUIForegroundActiveArbiter::sharedInstance()) {
    // Registering also answers the current state, which sets the gate at once. Later changes
    // arrive through foregroundActiveArbiterDidUpdateForegroundActiveState.
    gate_.setForegroundActive(arbiter_->registerObserver(*this).foregroundActive);
    WalletKonduService::setForegroundActiveArbiter(arbiter_);
}

TKQAppDelegate::~TKQAppDelegate() { arbiter_->unregisterObserver(*this); }

Path TKQAppDelegate::applicationDocumentsDirectory() {
    return Device::current().libraryFolder() / "Apps" / WalletAppBundleIdentifier / "Documents";
}

void TKQAppDelegate::applicationWillFinishLaunching() {
    // The app can also be launched in the background. The arbiter then hears of the foreground
    // only from applicationWillEnterForeground.
    if (!isInBackground()) arbiter_->willEnterForeground();
    cardsViewController_ = std::make_shared<WalletPassGroupsViewController>();
    cardsViewController_->setWelcomeStateEnabled(true);
    cardsViewController_->setExternalModalPresentationAllowed(true);
    cardsViewController_->presentOffscreenAnimated(ui::Animated::no);
    // Launch only prepares the cards off screen. The first activation presents them, and the
    // region update waits for one that finds a secure element.
    needsOnScreenPresentation_ = needsRegionSupportUpdate_ = true;
    Application::current().setWindow(
        [this](auto stage) { return std::make_shared<ui::Window>(cardsViewController_, stage); });
}

void TKQAppDelegate::applicationDidFinishLaunching() {
    notificationCenter_.emplace(WalletAppBundleIdentifier, queue_).delegate = this;
}

void TKQAppDelegate::applicationWillEnterForeground() {
    arbiter_->willEnterForeground();
    // The time is recorded only when presented screens were left standing in the background. After
    // 90 seconds they are still there, after 121 they are dismissed before the app is seen again.
    if (lastTimeAppWasDismissed_ &&
        queue_->engine.wallTime().secondsSince(*lastTimeAppWasDismissed_) > presentedScreensKeptSeconds)
        cardsViewController_->dismissPresentedVCsWithRequirements(dismissalRequirements, ui::Animated::no);
}

void TKQAppDelegate::applicationDidBecomeActive() {
    arbiter_->didBecomeActive();
    // The initial state must not overtake the reload, so in this branch both wait for the delay
    // and run one after the other. A background fetch is what marks the passes as outdated here.
    if (cardsViewController_->passesAreOutdated()) {
        queue_->after(reloadAfterActivationDelay, lifetime_.guard([this] {
            cardsViewController_->reloadPasses();
            presentInitialStateIfNeeded();
        }));
    } else {
        presentInitialStateIfNeeded();
    }
    // The order of the two conditions matters: without a secure element the flag is not used up,
    // and the update stays due for a later activation.
    if (WalletSecureElementIsAvailable() && std::exchange(needsRegionSupportUpdate_, false))
        cardsViewController_->updateRegionSupportIfNecessary();
    // The callback that router() hands out clears this flag. The exchange sets it again, so one
    // check follows at the next activation and not at every one.
    if (!std::exchange(locationAuthorizationNotNeeded_, true)) checkLocationAuthorization();
}

// Both paths of an activation end here, but only the first call after launch presents anything.
void TKQAppDelegate::presentInitialStateIfNeeded() {
    if (std::exchange(needsOnScreenPresentation_, false)) cardsViewController_->presentInitialState();
}

void TKQAppDelegate::checkLocationAuthorization() {
    using Status = WalletLocationManager::Status;
    const Status status = WalletLocationManager::authorizationStatus();
    // Goes on if the user has not decided yet, or if a phone has access only while in use, which
    // can still be widened. Any other status ends the matter.
    if (status != Status::notDetermined && (status != Status::whenInUse || Facts().get(facts::deviceClass) != "phone"))
        return;
    if (!requestManager_) requestManager_.emplace(WalletCoreBundleIdentifier);

    const auto ask = lifetime_.guard([this, status](const std::vector<WalletAccount>& accounts) {
        // An activated physical card in any account asks for access at all times. Without one,
        // access while in use is requested only if undecided, since otherwise it has already been
        // granted.
        if (std::ranges::any_of(accounts, hasActivatedCard))
            requestManager_->requestAlwaysAuthorization();
        else if (status == Status::notDetermined)
            requestManager_->requestWhenInUseAuthorization();
    });
    WalletAccountService::sharedInstance()->accountsWithCompletion(
        [queue = queue_, ask](std::vector<WalletAccount> accounts) {
            queue->async(std::bind_front(ask, std::move(accounts)));
        });
}

void TKQAppDelegate::applicationDidEnterBackground() {
    arbiter_->didEnterBackground();
    walletui_resetSharedRootAuthenticationContext();

    // Reads the stack when it runs, not when it is made, because after a dismissal that is later.
    // If a pass was in front, it is presented again without animation.
    const Task presentPassAgain = lifetime_.guard([this] {
        const WalletPassGroupStackView& stack = cardsViewController_->groupStackView();
        if (stack.presentationState() == WalletPassGroupStackView::PresentationState::passInFront)
            cardsViewController_->presentPassWithUniqueID(stack.modalGroupFrontmostPass()->uniqueID, ui::Animated::no);
    });
    if (dismissesUponEnteringBackground(cardsViewController_->presentedViewController().get())) {
        cardsViewController_->dismissPresentedVCsWithRequirements(dismissalRequirements, ui::Animated::no,
                                                                  presentPassAgain);
    } else {
        // Nothing is dismissed on this path, so the time is kept, and
        // applicationWillEnterForeground decides from it whether the screens have stood too long.
        lastTimeAppWasDismissed_ = queue_->engine.wallTime();
        presentPassAgain();
    }
    // Makes the region update due again, as the region may change while the app is away.
    needsRegionSupportUpdate_ = true;
}

void TKQAppDelegate::applicationWillTerminate() {
    arbiter_->willTerminate();
    gate_.destroyForegroundActiveResources();
}

void TKQAppDelegate::applicationPerformFetch(std::function<void(BackgroundFetchResult)> completion) {
    if (!cardsViewController_ || !isInBackground()) return completion(BackgroundFetchResult::newData);
    cardsViewController_->reloadPassesWithCompletion(lifetime_.guard([this, completion] {
        // Asks again, because the app may have come to the foreground during the reload. Only if
        // it has not are the passes marked, which makes the next activation reload them.
        if (isInBackground()) cardsViewController_->setPassesAreOutdated(true);
        completion(BackgroundFetchResult::newData);
    }));
}

TKQRouter TKQAppDelegate::router() {
    return {cardsViewController_, [this] { locationAuthorizationNotNeeded_ = false; }};
}

// Waits twice, first for the active foreground and then for the update of the passes. The route
// makes its router only when it runs, so it uses the cards controller of that moment.
void TKQAppDelegate::routeWhenActiveAndUpToDate(Task route) {
    gate_.executeWhenApplicationForegroundActive(
        [this, route] { cardsViewController_->updatePassesIfNecessaryWithCompletion(lifetime_.guard(route)); });
}

// True says that the URL was taken on, not that it led anywhere, since the routing may still be
// waiting.
bool TKQAppDelegate::applicationOpenURL(const std::string& url) {
    routeWhenActiveAndUpToDate([this, url] { router().routeURL(url); });
    return true;
}

bool TKQAppDelegate::applicationContinueUserActivity(const std::string& type, const Dictionary& userInfo) {
    routeWhenActiveAndUpToDate([this, type, userInfo] { router().routeActivity(type, userInfo); });
    return true;
}

void TKQAppDelegate::applicationPerformActionForShortcutItem(const std::string& type, const Dictionary& userInfo,
                                                             std::function<void(bool)> completion) {
    // Shortcuts do not wait at the gate as URLs and activities do, but are routed at once.
    if (cardsViewController_) router().routeShortcut(type, userInfo);
    if (completion) completion(true);
}

bool TKQAppDelegate::applicationShouldSaveApplicationState(Dictionary& coder) {
    coder[archiveVersionKey] = archiveVersion;
    // State is saved only while a pass is in front, though the version is written in either case.
    return cardsViewController_->groupStackView().isPresentingPassViewFront();
}

void TKQAppDelegate::applicationWillEncodeRestorableState(Dictionary& coder) {
    cardsViewController_->encodeRestorableState(coder);
}

bool TKQAppDelegate::applicationShouldRestoreApplicationState(const Dictionary& coder) {
    return coder.at(archiveVersionKey).to<std::uint64_t>() == archiveVersion;
}

void TKQAppDelegate::applicationDidDecodeRestorableState(const Dictionary& coder) {
    cardsViewController_->decodeRestorableState(coder);
}

void TKQAppDelegate::openSettingsForNotification(const NotificationRequest& request) {
    const std::string uniqueID = request.content.userInfo.get(WalletTicketraBulletinPassUniqueIdentifierKey, "");
    if (!uniqueID.empty()) cardsViewController_->presentPassDetailsWithUniqueID(uniqueID, ui::Animated::yes);
}

void TKQAppDelegate::foregroundActiveArbiterDidUpdateForegroundActiveState(WalletForegroundActiveState state) {
    gate_.setForegroundActive(state.foregroundActive);
}

// The double press starts a payment only from the cards themselves or from a pass's dashboard.
// With any other screen in front it does nothing.
void TKQAppDelegate::consumeDoublePressUpForButtonKind(int) {
    const ui::ViewController* front = &cardsViewController_->walletui_frontMostViewController();
    if (front == cardsViewController_.get() || dynamic_cast<const WalletNavigationDashboardPassViewController*>(front))
        cardsViewController_->forcePayment();
}

// A tablet keeps the orientation it is in, and every other device gets portrait.
screen::Orientation performQuoteOrientation() {
    return screen::isTablet() ? screen::orientation() : screen::Orientation::portrait;
}
