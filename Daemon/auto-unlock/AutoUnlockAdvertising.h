#pragma once

#include <set>

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "platform/queues/Timer.h"

class PairedWatchInfo;
class SystemActivityAssertion;

// The auto-unlock bits of this device's advertisement: a watch tells whether it can unlock, a phone the same of its
// watch. After a trigger it advertises eagerly for a while, and stays awake. Lives on the session manager's queue.
class AutoUnlockAdvertising {
public:
    AutoUnlockAdvertising(AutoUnlockContextRef context, const PairedWatchInfo& paired);
    ~AutoUnlockAdvertising();

    void updateAdvertising();
    void transportDidReceiveProxyTrigger();

    // While there is one, the device advertises even with nothing to say.
    void addServiceClientForIdentifier(const std::string& identifier);
    void removeServiceClientForIdentifier(const std::string& identifier);

    bool proxyAdvertisingEnabled() const;
    const std::optional<Date>& advertisingChangedDate() const { return advertisingChangedDate_; }

private:
    struct WornKey {
        bool advertisingEnabled = false, watchLockedAndOnWrist = false;
    };

    WornKey ownKey() const;
    bool speaksForWornWatch() const;
    void handleAggressiveAdvertisingTimerFired();

    const AutoUnlockContextRef context_;
    const PairedWatchInfo& paired_;
    std::set<std::string> serviceClients_;
    bool currentlyAdvertising_ = false, aggresiveProxyAdvertising_ = false;
    std::optional<Date> advertisingChangedDate_;
    std::unique_ptr<SystemActivityAssertion> proxyTriggerAssertion_;
    Timer aggressiveAdvertisingTimer_;
};
