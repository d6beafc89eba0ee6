#include "Daemon/auto-unlock-keys/KeyBagHold.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/Vaultine.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

KeyBagHold::KeyBagHold(std::shared_ptr<SDStatusMonitor> monitor)
    : monitor_(std::move(monitor)),
      queue_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.keybag-queue")),
      keybagAssertionTimer_(queue_, [this] { releaseKeybagAssertion(); }),
      waitingForUnlockTimer_(queue_, [] { paired_unlock_log.notice("Waiting for unlock timer fired"); }) {}

bool KeyBagHold::holdNowOrAtUnlock() {
    return queue_->syncValue([this] {
        if (monitor_->deviceKeyBagUnlocked()) {
            takeVaultineAssertion();
            return true;
        }
        auto_unlock_log.notice("Restarting waiting for unlock timer");
        waitingForUnlockTimer_.arm(waitTime);
        return false;
    });
}

void KeyBagHold::keyBagChanged() {
    queue_->async([this] {
        if (!monitor_->deviceKeyBagUnlocked() || !waitingForUnlockTimer_.armed()) return;
        auto_unlock_log.notice("Unlocked while waiting for sync");
        takeVaultineAssertion();
        auto_unlock_log.notice("Invalidating waiting for unlock timer");
        waitingForUnlockTimer_.cancel();
    });
}

void KeyBagHold::takeVaultineAssertion() {
    constexpr int keyBagsOwnLimitSeconds = 60;
    auto_unlock_log.notice("Taking keybag assertion");
    if (keybagAssertion_) return;
    keybagAssertion_ = VTNDeviceLockAssertion({{kVTNAssertionKey, kVTNAssertionHoldUnlocked},
                                               {kVTNAssertionTimeout, keyBagsOwnLimitSeconds}})
                           .valueOr({});
    auto_unlock_log.notice("Restarting keybag assertion timer");
    keybagAssertionTimer_.arm(holdTime);
}

void KeyBagHold::releaseKeybagAssertion() {
    auto_unlock_log.notice("Keybag assertion fired");
    auto_unlock_log.notice("Releasing keybag assertion");
    keybagAssertion_.cancel();
}
