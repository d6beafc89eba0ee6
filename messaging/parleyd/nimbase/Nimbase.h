#pragma once

#include "messaging/parleyd/nimbase/NimbaseSwitch.h"
#include "messaging/parleyd/nimbase/PurgedDownloads.h"

// All of "messages in the cloud", as the daemon sees it. Lives on the main queue; owned by the daemon.
class Nimbase {
public:
    Nimbase(Chatterhub& hub, ListenerRegistry& listeners);

    void start();  // its background work, if messages may be kept in the cloud at this moment

    NimbaseEngine engine;
    NimbaseSwitch enabling;
    PurgedDownloads downloads;

private:
    std::vector<Subscription> activities_;
};
