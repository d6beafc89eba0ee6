#pragma once

#include <list>

#include "platform/queues/Lifetime.h"

struct IMSystemMonitorListener {
    virtual ~IMSystemMonitorListener() = default;

    virtual void systemWillShutdown() {}
    virtual void systemDidLeaveFirstDataProtectionLock() {}
    virtual void systemDidFinishMigration() {}
    virtual void systemRestoreStateDidChange() {}
};

// Follows the key bag and the device's stop, for the messaging programs. A program's own idle end is no shutdown.
// Lives on the main queue.
class IMSystemMonitor {
public:
    static IMSystemMonitor& sharedInstance();
    IMSystemMonitor();

    bool systemIsShuttingDown() const;
    bool isUnderFirstDataProtectionLock() const;  // the device has been locked ever since it started

    Subscription addListener(IMSystemMonitorListener& listener);

    bool overrideAndDisableIdleTimer = false;  // only kept: a device never falls asleep by itself

private:
    void tell(void (IMSystemMonitorListener::*event)());

    std::list<IMSystemMonitorListener*> listeners_;
    Subscription termination_, firstUnlock_;
    Lifetime lifetime_;
};
