#include "Daemon/auto-unlock/AutoUnlockObservers.h"

#include "vuvidir/Logs.h"

using ManagerObserver = SDAutoUnlockSessionManagerObserver;

void AutoUnlockObservers::notify(std::string_view logFormat, auto method, const auto&... arguments) const {
    for (const auto& observer : snapshot()) {
        auto_unlock_log.notice(logFormat, observer.get());
        (*observer.*method)(arguments...);
    }
}

void AutoUnlockObservers::notifyObserverOfKeyDeviceLockWithDevice(const SFAutoUnlockDevice& device) const {
    notify("Calling key device locked %{private}p", &ManagerObserver::didReceiveKeyDeviceLocked, device);
}

void AutoUnlockObservers::notifyObserverOfEnabledDevice(const SFAutoUnlockDevice& device) const {
    notify("Calling enabled device %{private}p", &ManagerObserver::didEnableWithDevice, device);
}

void AutoUnlockObservers::notifyObserverOfFailedToEnableDevice(const SFAutoUnlockDevice& device,
                                                               const Error& error) const {
    notify("Calling failed to enable %{private}p", &ManagerObserver::didFailToEnableDevice, device, error);
}

void AutoUnlockObservers::notifyObserverOfAttemptBeganWithDevice(const SFAutoUnlockDevice& device) const {
    notify("Calling began %{private}p", &ManagerObserver::didBeginAttemptWithDevice, device);
}

void AutoUnlockObservers::notifyObserversOfUnlockCompletionWithDevice(const SFAutoUnlockDevice& device) const {
    notify("Calling completed %{private}p", &ManagerObserver::didCompleteUnlockWithDevice, device);
}

void AutoUnlockObservers::notifyObserversOfUnlockFailureWithResults(const Dictionary& results, const Error& error,
                                                                    bool incrementedAttempt) const {
    notify("Calling failed %{private}p", &ManagerObserver::didFailUnlockWithResults, results, error,
           incrementedAttempt);
}
