#pragma once

#include "Daemon/auto-unlock/AutoUnlockAdvertising.h"
#include "Daemon/auto-unlock/AutoUnlockAttempts.h"
#include "Daemon/auto-unlock/KeyPairings.h"
#include "Daemon/auto-unlock/KeySessions.h"
#include "Daemon/auto-unlock/LockPairings.h"
#include "Daemon/auto-unlock/OwnWatchInfo.h"
#include "Daemon/auto-unlock/PairedWatchInfo.h"
#include "Daemon/auto-unlock/SDAutoUnlockSessionManager.h"
#include "Daemon/auto-unlock/SDAutoUnlockSuggestionManager.h"
#include "Daemon/auto-unlock/UnlockFrames.h"

// The inside of the session manager: its parts, and which of them hear of which event. Every device has them all; its
// role decides which are woken. Lives on the session manager's queue.
struct SDAutoUnlockSessionManager::Parts {
    Parts(AutoUnlockContextRef context, const AutoUnlockObservers& observers);

    void onqueue_start();
    void handleLockStateChanged(bool unlocked);
    void handleKeyStateChanged();
    void handleWiFiPowerChanged();
    void handleManagementChanged();
    void handleDevicesChanged();
    void handleDisableMessage(const Bytes& data, const std::string& deviceID);
    void handleWatchInfo(const Bytes& data, SDAutoUnlockMessageType type);

    void disableIfPasscodeIsGone();
    void forgetComputersIfUnpaired();

    std::vector<SFAutoUnlockDevice> eligibleDevices(const std::string& bundleID) const;
    std::string state() const;
    std::string dumpState() const;

    const AutoUnlockContextRef context;

    PairedWatchInfo pairedWatch;
    OwnWatchInfo ownInfo{context};
    AutoUnlockAdvertising advertising{context, pairedWatch};
    const std::shared_ptr<SDAutoUnlockSuggestionManager> suggestionManager;

    // As a lock
    LockPairings lockPairings;
    AutoUnlockAttempts attempts;

    // As a key
    KeySessions keySessions{context, pairedWatch.caches};
    KeyPairings keyPairings;

    UnlockFrames frames{context, attempts, keySessions};

    std::optional<Date> lockStateChangedDate;
    std::vector<Subscription> subscriptions;
};
