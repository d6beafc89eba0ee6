#pragma once

#include "messaging/parleyd/nimbase/NimbaseSwitch.h"
#include "messaging/parleyd/nimbase/PurgedDownloads.h"

// All of "messages in the cloud", as the daemon sees it. Lives on the main queue; owned by the daemon.
class Nimbase {
public:
    Nimbase(Chatterhub& hub, ListenerRegistry& listeners);

    RequestRows requests();
    void start();  // its background work, if messages may be kept in the cloud at this moment
    void broadcastNimbaseStateAfterFetchingAccountStatus();

private:
    NimbaseEngine engine_;
    NimbaseSwitch switch_;
    PurgedDownloads downloads_;
    std::vector<Subscription> activities_;
};
