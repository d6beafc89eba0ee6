#include "pillglass/SSUSBApplicationDelegate.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/SystemUIService.h"
#include "platform/ui/Window.h"
#include "vuvidir/Logs.h"

using ui::Animated;

SSUSBApplicationDelegate::SSUSBApplicationDelegate()
    : transaction_(kondu::LauncherLine::current()->beginLastingTransaction()),
      service_(serveSystemUI(std::string(kSFPillglassIdentifier))) {}

void SSUSBApplicationDelegate::getGoing() { r509Observer_.activate(); }

bool SSUSBApplicationDelegate::present(const std::shared_ptr<QLRViewController>& pill, Animated animated) {
    if (r509ChargingWindow_) return false;
    const auto root = std::make_shared<ui::ViewController>();
    r509ChargingWindow_ = openSystemUIWindow([&](std::shared_ptr<screen::Stage> stage) {
        return std::make_shared<ui::Window>(root, std::move(stage), screen::styles::pill);
    });
    pill->setAppearanceDelegate(weak_from_this());
    pill->setDeviceState(deviceState_);
    pill_ = pill;
    root->presentViewController(pill, animated);
    if (!pill->isInWindow()) pill->dismissPill();  // there is no home screen
    return true;
}

std::shared_ptr<QLRPairingViewController> SSUSBApplicationDelegate::pairingView(Animated animated) {
    if (const auto view = displayViewController_.lock()) {
        view->setDeviceState(deviceState_);
        return view->isLeaving() ? nullptr : view;
    }
    const auto view = std::make_shared<QLRPairingViewController>(QLRPairingViewController::Form::pill);
    view->setDelegate(weak_from_this());
    if (!present(view, animated)) return nullptr;
    displayViewController_ = view;
    return view;
}

void SSUSBApplicationDelegate::setPendingOperation(Operation operation) {
    r509_log.notice("setPendingOperation: (%d), currentOperation: (%d)", operation, currentOperation_);
    const auto pill = pill_.lock();
    if (operation != currentOperation_ || !pill || pill->isLeaving()) pendingOperation_ = operation;
}

void SSUSBApplicationDelegate::forgetPendingOperation(Operation operation) {
    if (pendingOperation_ == operation) pendingOperation_ = Operation::none;
}

void SSUSBApplicationDelegate::updateDeviceInfoWithName(std::string name, double batteryLevel, bool batteryLevelKnown,
                                                        std::uint64_t edge, std::uint64_t orientation) {
    r509_log.notice("updateDeviceInfoWithName. batteryLevelUnknown: %d", !batteryLevelKnown);
    deviceState_ = {std::move(name), batteryLevel, !batteryLevelKnown, edge, orientation};
    if (const auto view = displayViewController_.lock()) view->setDeviceState(deviceState_);
}

// One that is up already only shows the new state.
void SSUSBApplicationDelegate::showChargingStatus() {
    r509_log.notice("showChargingStatus");
    const bool isNew = displayViewController_.expired();
    const auto view = pairingView(Animated::yes);
    if (!view) return setPendingOperation(Operation::chargingStatus);
    if (isNew) currentOperation_ = Operation::chargingStatus;
    if (deviceState_.batteryLevelUnknown)
        view->showGenericBatteryUI();
    else if (isNew)
        view->pairingSucceeded();
}

void SSUSBApplicationDelegate::dismissChargingStatus() {
    r509_log.notice("dismissChargingStatus");
    if (const auto view = displayViewController_.lock()) view->pairingFailed();
    forgetPendingOperation(Operation::chargingStatus);
}

void SSUSBApplicationDelegate::showUnlockPrompt() {
    r509_log.notice("showUnlockPrompt. Pending type? %d", pendingOperation_);
    if (const auto view = displayViewController_.lock()) view->pairingFailed();
    const auto prompt = std::make_shared<QLRLockScreenViewController>();
    if (!present(prompt, Animated::no)) return setPendingOperation(Operation::unlockPrompt);
    currentOperation_ = Operation::unlockPrompt;
    lockVC_ = prompt;
}

void SSUSBApplicationDelegate::dismissUnlockPrompt() {
    r509_log.notice("dismissUnlockPrompt");
    if (const auto prompt = lockVC_.lock()) prompt->dismissPill();
    forgetPendingOperation(Operation::unlockPrompt);
}

void SSUSBApplicationDelegate::showPairConsentPrompt() {
    r509_log.notice("showPairConsentPrompt. Pending type? %d", pendingOperation_);
    const auto view = pairingView(Animated::no);
    if (!view) return setPendingOperation(Operation::pairConsentPrompt);
    currentOperation_ = Operation::pairConsentPrompt;
    view->showPairingPrompt();
}

void SSUSBApplicationDelegate::showPairingStarted() {
    r509_log.notice("showPairingStarted");
    const auto view = pairingView(Animated::no);
    if (!view) return setPendingOperation(Operation::pairingStarted);
    currentOperation_ = Operation::pairingStarted;
    view->pairingStarted();
}

// conveyd gives up this stylus, so no prompt for it may stay or follow.
void SSUSBApplicationDelegate::showPairingFailure() {
    r509_log.notice("showPairingFailure");
    if (const auto view = displayViewController_.lock()) view->pairingFailed();
    dismissUnlockPrompt();
    dismissBTPrompt();
    pendingOperation_ = Operation::none;
}

void SSUSBApplicationDelegate::showSubsequentPairSuccess() {
    r509_log.notice("showSubsequentPairSuccess");
    if (const auto view = displayViewController_.lock()) view->pairingSucceeded();
}

void SSUSBApplicationDelegate::showEnableBluetoothPill() {
    r509_log.notice("showEnableBluetoothPill.");
    const auto prompt = std::make_shared<QLRAirplaneModeViewController>(weak_from_this());
    if (present(prompt, Animated::no)) enableBluetoothVC_ = prompt;
}

void SSUSBApplicationDelegate::dismissBTPrompt() {
    r509_log.notice("dismissBTPrompt");
    if (const auto prompt = enableBluetoothVC_.lock()) prompt->dismissPill();
}

void SSUSBApplicationDelegate::dismissUIAnimated(bool) {
    if (const auto pill = pill_.lock()) pill->dismissPill();
}

// conveyd calls the service by name when it next needs a pill, and that call must start a new life.
void SSUSBApplicationDelegate::stopUIService() {
    r509_log.notice("stopUIService");
    r509Observer_.invalidate();
    service_.cancel();
    transaction_.cancel();
    kondu::LauncherLine::current()->endWhenIdle();
}

void SSUSBApplicationDelegate::viewControllerDidDismiss() {
    r509_log.notice("viewControllerDidDismiss. pendingOperation: (%d)", pendingOperation_);
    r509ChargingWindow_.cancel();
    pill_.reset();
    displayViewController_.reset();
    lockVC_.reset();
    enableBluetoothVC_.reset();

    currentOperation_ = std::exchange(pendingOperation_, Operation::none);
    switch (currentOperation_) {
        case Operation::none: break;
        case Operation::unlockPrompt: return showUnlockPrompt();
        case Operation::chargingStatus: return showChargingStatus();
        case Operation::pairingStarted: return showPairingStarted();
        case Operation::pairConsentPrompt: return showPairConsentPrompt();
    }
}

void SSUSBApplicationDelegate::didRequestEnablingBluetooth() {
    r509_log.notice("didRequestEnablingBluetooth.");
    r509Observer_.enableBluetoothTapped();
}

void SSUSBApplicationDelegate::didTapToPairQuillo() {
    r509_log.notice("didTapToPairQuillo.");
    r509Observer_.pairTapped();
    if (const auto view = displayViewController_.lock()) view->showGenericBatteryUI();
}
