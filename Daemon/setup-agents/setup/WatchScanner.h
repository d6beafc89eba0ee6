#pragma once

#include "Daemon/setup-agents/TriggeredDevices.h"
#include "vuvidir/SFBLEScanner.h"

class PairedRegistryDevice;
class SetupCards;
struct SetupPreferences;

// Looks for watches in setup. The first that comes close gets the watch card, or is taken back into use if it is an
// archived one of this phone. Lives on the agent's queue.
class WatchScanner {
public:
    WatchScanner(std::shared_ptr<Queue> queue, const SetupPreferences& preferences, SetupCards& cards);

    void start();
    void stop(const char* reason);  // every watch is then offered again
    void rearm() { fired_ = false; }
    std::string state() const;

private:
    void watchFound(SFBLEDevice sighting);
    void offerSetup(const SFDevice& watch, int estimatedRSSI);
    std::shared_ptr<PairedRegistryDevice> migratingWatch(const Uuid& identifier) const;
    void migrate(const std::shared_ptr<PairedRegistryDevice>& watch, const SFBLEDevice& sighting);
    void startFastScanIfAllowed(const SFBLEDevice& sighting);
    void stopFastScan();

    const std::shared_ptr<Queue> queue_;
    const SetupPreferences& preferences_;
    SetupCards& cards_;

    std::optional<SFBLEScanner> scanner_;
    TriggeredDevices handled_;
    bool fired_ = false;
    Timer fastScanTimer_;
    Instant fastScanLastEnd_, lastMigration_;  // at first the start of the device
};
