#pragma once

#include <set>

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFDeviceDiscovery.h"

// Looks for the watches and phones of one attempt, until it is destroyed. It has two deadlines, the scanner's own and
// the attempt's. Lives on the session manager's queue; a handler may destroy it.
class AttemptScanner {
public:
    struct Handlers {
        std::function<void(const SFBLEDevice&)> found;  // again at each change of the advertisement
        Task timedOut, failed;
    };

    AttemptScanner(const AutoUnlockContext& context, const std::set<Uuid>& bluetoothIDs, Handlers handlers);
    ~AttemptScanner();

    void waitForProxiedWatch();  // a phone is waking its watch: replaces both deadlines by a later one

private:
    void restartScanTimer(Duration delay);
    void startScanTimer();

    SFDeviceDiscovery scanner_;
    Timer scanTimer_;
};
