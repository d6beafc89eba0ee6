#pragma once

#include "Daemon/paired-unlock/lock/SDUnlockLockManager.h"
#include "platform/queues/Backoff.h"
#include "platform/settings/LockFacts.h"

// The lock manager of a watch: it knows when it is worn, locks it when it is taken off, reports each change of its
// lock, and follows its pairing. A former phone keeps no record here.
class WatchLockManager final : public SDUnlockLockManager {
public:
    static std::shared_ptr<WatchLockManager> start();  // it becomes the shared lock manager
    WatchLockManager();

private:
    void addObservers() override;
    void wristChanged();
    void followWrist();
    Result<void> lockIfTakenOff();
    void devicesDidUnpair(const Notification& notification);
    void forgetPairing(const UnlockPairing& ended);

    std::string lastWrist_ = Facts().get(facts::wristSeen);
    bool takenOff_ = false;  // and not locked since
    Backoff following_{queue, [this] { followWrist(); }};
    Subscription wristChanges_;
};
