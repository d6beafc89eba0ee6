#pragma once

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "Daemon/auto-unlock/WatchCaches.h"
#include "platform/queues/Timer.h"

// What a phone knows of its watch (302, 303). It forgets it when the watch leaves, and asks when it is back. A watch
// never asks. Lives on the session manager's queue.
class PairedWatchInfo {
public:
    struct Flags {
        bool unlockEnabled = false, unlocked = false, onWrist = false, wristDetectDisabled = false;
    };

    // The handler also runs when the paired device has come or gone.
    PairedWatchInfo(AutoUnlockContextRef context, Task changed);

    void start();
    void didReceiveWatchInfo(const Bytes& data);
    void handleNearbyChangeCoalesced();

    const Flags& watch() const { return watch_; }
    const std::optional<Date>& receivedWatchInfoDate() const { return receivedWatchInfoDate_; }
    const std::optional<Date>& nearbyDeviceChangedDate() const { return nearbyDeviceChangedDate_; }

    const std::shared_ptr<WatchCaches> caches = std::make_shared<WatchCaches>();

private:
    void handleNearbyStateChanged();
    void sendWatchInfoRequest() const;

    const AutoUnlockContextRef context_;
    const Task changed_;
    Flags watch_;
    bool previousNearbyState_ = false, waitingForWatchInfo_ = false;
    std::optional<Date> receivedWatchInfoDate_, nearbyDeviceChangedDate_;
    Timer nearbyPushTimer_;
};
