#pragma once

#include "Daemon/paired-unlock/lock/SDUnlockLockManager.h"

// The lock manager of a watch: it knows when it is worn, reports each change of its lock, and follows its pairing. A
// former phone keeps no record here.
class WatchLockManager final : public SDUnlockLockManager {
public:
    static std::shared_ptr<WatchLockManager> start();  // it becomes the shared lock manager
    WatchLockManager();

private:
    void addObservers() override;
    void devicesDidUnpair(const Notification& notification);
    void forgetPairing(const UnlockPairing& ended);
};
