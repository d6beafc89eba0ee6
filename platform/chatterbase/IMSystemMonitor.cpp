/*
 * Tells listeners on the main queue that the device is stopping or has been unlocked for the first
 * time since it started. Both events are only hints: each handler reads the actual state before it
 * calls tell(), which goes through the registered listeners.
 */
#include "platform/chatterbase/IMSystemMonitor.h"

#include <algorithm>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/DeviceStopping.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/settings/LockFacts.h"

IMSystemMonitor& IMSystemMonitor::sharedInstance() { return *Program::current().shared<IMSystemMonitor>(); }

IMSystemMonitor::IMSystemMonitor() {
    const auto queue = Program::current().mainQueue;
    // A termination notice also comes when this program alone is to end, so listeners hear of it
    // only if the device's stopping state is set.
    const Task imminent = lifetime_.guard([this] {
        if (systemIsShuttingDown()) tell(&IMSystemMonitorListener::systemWillShutdown);
    });
    termination_ = kondu::LauncherLine::current()->onTerminationImminent([queue, imminent] { queue->async(imminent); });
    firstUnlock_ = NotifyName(kVaultineFirstUnlockNotifyToken).observe(queue, [this] {
        if (!isUnderFirstDataProtectionLock()) tell(&IMSystemMonitorListener::systemDidLeaveFirstDataProtectionLock);
    });
}

bool IMSystemMonitor::systemIsShuttingDown() const { return NotifyName(deviceStoppingName).state() != 0; }

bool IMSystemMonitor::isUnderFirstDataProtectionLock() const { return !Facts().wasUnlockedSinceBoot(); }

Subscription IMSystemMonitor::addListener(IMSystemMonitorListener& listener) {
    // A list iterator stays valid while other entries come and go, so each subscription removes
    // just its own entry.
    const auto added = listeners_.insert(listeners_.end(), &listener);
    return Subscription(lifetime_.guard([this, added] { listeners_.erase(added); }));
}

void IMSystemMonitor::tell(void (IMSystemMonitorListener::*event)()) {
    // The loop runs over a copy because a listener may add or remove others. The count skips one
    // that was removed during this round.
    for (IMSystemMonitorListener* listener : std::list(listeners_))
        if (std::ranges::count(listeners_, listener)) (listener->*event)();
}
