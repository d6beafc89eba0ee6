#pragma once

#include "vuvidir/SFUnlockProtocols.h"

// Hears how enabling and attempts go. Called on any queue, also from inside a request, and with no lock held.
struct SDAutoUnlockSessionManagerObserver {
    virtual ~SDAutoUnlockSessionManagerObserver() = default;

    virtual void didReceiveKeyDeviceLocked(const SFAutoUnlockDevice&) {}
    virtual void didEnableWithDevice(const SFAutoUnlockDevice&) {}
    virtual void didFailToEnableDevice(const SFAutoUnlockDevice&, const Error&) {}
    virtual void didBeginAttemptWithDevice(const SFAutoUnlockDevice&) {}
    virtual void didCompleteUnlockWithDevice(const SFAutoUnlockDevice&) {}
    virtual void didFailUnlockWithResults(const Dictionary& /*results*/, const Error&, bool /*incrementedAttempt*/) {}
};

// What the unlock endpoint asks of auto-unlock. The session manager publishes it in the Program; without it those
// requests are answered with kSFStatusUnsupported. Requests come on the main queue, and may be answered on any.
struct AutoUnlockProvider {
    using Observer = SDAutoUnlockSessionManagerObserver;
    static constexpr std::int64_t clientAttemptType = 1;

    virtual ~AutoUnlockProvider() = default;

    // From any queue. An observer is held weakly and once, and may remove itself while it is being called.
    virtual void addObserver(const std::shared_ptr<Observer>& observer) = 0;
    virtual void removeObserver(const std::shared_ptr<Observer>& observer) = 0;

    virtual void repairCloudPairing() = 0;
    virtual void eligibleDevicesRequestFromBundleID(std::string bundleID, SFUnlockProtocol::DevicesReply reply) = 0;
    virtual void enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode) = 0;
    virtual void cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) = 0;
    virtual void cancelEnablingAllDevices() = 0;
    virtual void disableAutoUnlockForDevice(SFAutoUnlockDevice device, SFUnlockProtocol::FlagReply reply) = 0;
    virtual void attemptAutoUnlockForType(std::int64_t type) = 0;
    virtual void cancelAutoUnlock() = 0;
    virtual void autoUnlockStateWithCompletionHandler(SFUnlockProtocol::AutoUnlockStateReply reply) = 0;
    virtual void authPromptInfoWithCompletionHandler(SFUnlockProtocol::PromptInfoReply reply) = 0;
};
