#include "Daemon/paired-unlock/lock/WatchLockManager.h"

#include "Daemon/status/StatusNames.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

std::shared_ptr<WatchLockManager> WatchLockManager::start() {
    const auto manager = std::make_shared<WatchLockManager>();
    Program::current().publish<SDUnlockLockManager>(manager);
    manager->published();
    for (const UnlockPairing& ended : manager->endedPairings()) manager->forgetPairing(ended);
    return manager;
}

WatchLockManager::WatchLockManager() : SDUnlockLockManager(std::make_unique<WatchWrist>()) {}

void WatchLockManager::addObservers() {
    SDUnlockLockManager::addObservers();
    observe(kStatusKeyBagLockStatusChanged, [this](auto&) { keyBagLockStateChange(); });
    observe(ZUDudiveDodoziDazazereDeviceDidUnpairNotification,
            [this](const Notification& notification) { devicesDidUnpair(notification); });
    observe(ZUDudiveDodoziDazazereDeviceDidBecomeActive, [this](auto&) { updateSecurityManager(); });
    wristChanges_ = Facts().observe(facts::wrist, queue, [this] { wristChanged(); });
    queue->async([this] { wristChanged(); });  // it may have changed before
}

// Nothing may hold the bag open: whoever puts the watch on next may be somebody else.
void WatchLockManager::wristChanged() {
    const std::string now = Facts().get(facts::wrist), before = std::exchange(lastWrist_, now);
    if (before == now) return;
    if (const Error error = Facts().set(facts::wristSeen, now).error())
        paired_unlock_log.error("Failed to note the wrist: %@", error);
    if (before != "on" || now != "off" || !DeviceLock().hasPasscode().valueOr(true)) return;
    paired_unlock_log.notice("Taken off, locking");
    if (const auto locked = DeviceLock().lockAtOnce(); !locked)
        paired_unlock_log.error("Failed to lock: %@", locked.error());
}

void WatchLockManager::devicesDidUnpair(const Notification& notification) {
    paired_unlock_log.notice("Devices unpaired");
    forgetPairing(UnlockPairing::of(deviceIn(notification).get()));
}

void WatchLockManager::forgetPairing(const UnlockPairing& ended) {
    if (ended.isSame(securityManager()->pairing)) {
        pairingEnded();
        resetAll();
        securityManager()->keys.deleteLongTermKeys();
        dropSecurityManager();
    } else if (SDUnlockSecurityManager former(ended); former.keys.ltkFileExists()) {
        former.resetEscrowRecord();
        former.keys.deleteLongTermKeys();
    }
}
