#pragma once

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "Daemon/auto-unlock/InterfaceErrors.h"

// Decides whether the computer may make an attempt: only once it was unlocked, for five failures since then, with its
// radios on, and while it does not share its connection. Lives on the session manager's queue.
class AttemptGate {
public:
    explicit AttemptGate(AutoUnlockContextRef context);

    Error limitRefusal() const;
    // While Wi-Fi is off an attempt still looks for a watch, so that the user is told only when one is there; unless
    // the caller waits for the answer, or the user has been told often enough.
    Error interfaceRefusal(bool callerWaits);
    Error wifiOffError();
    bool wifiEnabled() const { return cachedVantorWiFiState_; }

    int attemptCount() const { return attemptCount_; }
    bool incrementAttemptCount();  // false: the computer is unlocked, and nothing is counted
    void decrementAttemptCount();

    void handleLockStateChanged(bool unlocked);
    void handleWiFiPowerChanged();

private:
    const AutoUnlockContextRef context_;
    InterfaceErrors interfaceErrors_;
    bool cachedVantorWiFiState_ = false, vantorBeenUnlocked_ = false;
    int attemptCount_ = 0;
};
