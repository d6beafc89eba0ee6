/*
 * Makes a watch lock itself when it is taken off and clears up after pairings that have ended.
 * wristChanged() notes what happened, and followWrist() locks and then stores the state; if either
 * fails, the backoff runs followWrist() again. Unpairings, whether announced or found at the
 * start, end in forgetPairing().
 */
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

void WatchLockManager::wristChanged() {
    // lastWrist_ begins as the stored state, so the call queued at the start finds a change that
    // no observer saw, and a further call with the same state does nothing.
    const std::string now = Facts().get(facts::wrist), before = std::exchange(lastWrist_, now);
    if (before == now) return;
    if (before == "on") resetAndClearState();  // the unlock was for who wore it then
    // Stays set through later changes: if locking fails and the watch is put on again, the next
    // followWrist() still locks.
    takenOff_ |= before == "on" && now == "off";
    followWrist();
}

// The note comes last: if the daemon ends before it, the next one locks.
void WatchLockManager::followWrist() {
    Error error = lockIfTakenOff().error();
    if (!error) error = Facts().set(facts::wristSeen, lastWrist_).error();
    if (!error) return following_.succeeded();
    paired_unlock_log.error("Failed to follow the wrist: %@", error);
    following_.failed();
}

// Nothing may hold the bag open: whoever puts the watch on next may be somebody else.
Result<void> WatchLockManager::lockIfTakenOff() {
    // If the passcode query fails, the watch locks as though it had one. Without a passcode the
    // flag is just cleared.
    if (takenOff_ && DeviceLock().hasPasscode().valueOr(true)) {
        paired_unlock_log.notice("Taken off, locking");
        // A failure returns here and leaves takenOff_ set, so that the retry locks.
        TRY(DeviceLock().lockAtOnce());
    }
    takenOff_ = false;
    return {};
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
        // Comes last, since the steps before it still use the security manager.
        dropSecurityManager();
    } else if (SDUnlockSecurityManager former(ended); former.keys.ltkFileExists()) {
        // The record goes before the keys: once their file is gone, a later call would skip this
        // branch and leave the record behind.
        former.resetEscrowRecord();
        former.keys.deleteLongTermKeys();
    }
}
