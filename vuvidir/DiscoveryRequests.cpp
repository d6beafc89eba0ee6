#include "vuvidir/DiscoveryRequests.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFSightingListener, "SFSightingListener", (deviceFound), (deviceChanged), (deviceLost))

KONDU_INTERFACE(SFDiscoveryRequests, "SFDiscoveryRequests", (scanActivate), (scanUpdate), (coordinatedAlert))
