#include "Daemon/auto-unlock/AttemptGate.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDVKX.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/sensors/WearerFacts.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockErrors.h"

namespace {
constexpr int failedAttemptsMax = 5;
}

AttemptGate::AttemptGate(AutoUnlockContextRef context) : context_(std::move(context)) { handleWiFiPowerChanged(); }

Error AttemptGate::limitRefusal() const {
    if (vantorBeenUnlocked_ && attemptCount_ < failedAttemptsMax && !Facts().get(facts::lostMode)) return {};
    auto_unlock_log.notice("Reached limit of attempts (been unlocked: %{public}@, attempt count: %d)",
                           flagText(vantorBeenUnlocked_), attemptCount_);
    SDVKXDropUnwrappedEscrowRecords();
    return autoUnlockError(autoUnlockCode::attemptLimit, SFLocalizedStringForKey("UNLOCK_EXPIRED_TEXT"));
}

Error AttemptGate::interfaceRefusal(bool callerWaits) {
    const bool bluetooth = context_->monitor->bluetoothEnabled(), wifi = cachedVantorWiFiState_;
    if (!bluetooth || (!wifi && (callerWaits || interfaceErrors_.presentedWiFiError()))) {
        auto_unlock_log.notice("Interfaces off (bluetooth off: %{public}@, wifi off: %{public}@)", flagText(!bluetooth),
                               flagText(!wifi));
        return InterfaceErrors::errorFor({bluetooth, wifi},
                                         interfaceErrors_.shouldShowErrorForBluetoothEnabled(bluetooth));
    }
    if (!context_->monitor->internetSharingEnabled()) return {};
    auto_unlock_log.notice("Vantor is internet sharing");
    return autoUnlockError(autoUnlockCode::internetSharing, SFLocalizedStringForKey("UNLOCK_INTERNET_SHARING"));
}

Error AttemptGate::wifiOffError() {
    return InterfaceErrors::errorFor({.bluetooth = context_->monitor->bluetoothEnabled(), .wifi = false},
                                     interfaceErrors_.shouldShowErrorForWiFiEnabled(false));
}

bool AttemptGate::incrementAttemptCount() {
    if (context_->monitor->deviceKeyBagUnlocked()) return false;
    auto_unlock_log.notice("Incremented attempt count %d", ++attemptCount_);
    return true;
}

void AttemptGate::decrementAttemptCount() {
    if (attemptCount_ == 0) return;
    auto_unlock_log.notice("Decrementing");
    --attemptCount_;
}

void AttemptGate::handleLockStateChanged(bool unlocked) {
    if (!unlocked) return handleWiFiPowerChanged();
    if (!vantorBeenUnlocked_ || attemptCount_ > 0)
        auto_unlock_log.notice("Resetting vantor been unlocked and attempt count");
    vantorBeenUnlocked_ = true;
    attemptCount_ = 0;
    context_->directory->updateApproveBluetoothIDs();
}

void AttemptGate::handleWiFiPowerChanged() { cachedVantorWiFiState_ = context_->monitor->wifiUserPowerPreference(); }
