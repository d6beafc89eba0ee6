#pragma once

#include "Daemon/auto-unlock/WeakObservers.h"
#include "Daemon/paired-unlock/AutoUnlockProvider.h"

// Who hears how enabling and attempts go. They are called on the notifier's queue. For any thread.
class AutoUnlockObservers : public WeakObservers<SDAutoUnlockSessionManagerObserver> {
public:
    void notifyObserverOfKeyDeviceLockWithDevice(const SFAutoUnlockDevice& device) const;
    void notifyObserverOfEnabledDevice(const SFAutoUnlockDevice& device) const;
    void notifyObserverOfFailedToEnableDevice(const SFAutoUnlockDevice& device, const Error& error) const;
    void notifyObserverOfAttemptBeganWithDevice(const SFAutoUnlockDevice& device) const;
    void notifyObserversOfUnlockCompletionWithDevice(const SFAutoUnlockDevice& device) const;
    void notifyObserversOfUnlockFailureWithResults(const Dictionary& results, const Error& error,
                                                   bool incrementedAttempt = false) const;

private:
    void notify(std::string_view logFormat, auto method, const auto&... arguments) const;
};
