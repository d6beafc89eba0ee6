#pragma once

#include "Daemon/nearby/ContactLookups.h"
#include "Daemon/nearby/SharedScans.h"

class KnownDevices;
class ProximityTable;

// All that it takes to turn advertisements into devices. Lives on the agent's queue.
struct Sightings {
    const std::shared_ptr<Queue> queue;
    KnownDevices& knownDevices;
    ProximityTable& proximity;
    SharedScans scans{queue};
    ContactLookups contacts{queue};
};
