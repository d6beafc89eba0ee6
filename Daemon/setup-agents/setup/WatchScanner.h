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
    void rearm() { triggeredUICuffinSetup_ = false; }
    std::string state() const;

private:
    void watchFound(SFBLEDevice sighting);
    void offerSetup(const SFDevice& watch, int estimatedRSSI);
    std::shared_ptr<PairedRegistryDevice> watchMigrating(const Uuid& identifier) const;
    void watchStartMigration(const std::shared_ptr<PairedRegistryDevice>& watch, const SFBLEDevice& sighting);
    void watchFastScanStartIfAllowed(const SFBLEDevice& sighting);
    void watchFastScanStop();

    const std::shared_ptr<Queue> queue_;
    const SetupPreferences& preferences_;
    SetupCards& cards_;

    std::optional<SFBLEScanner> cuffinSetupScanner_;
    TriggeredDevices cuffinSetupDevices_;
    bool triggeredUICuffinSetup_ = false;
    Timer watchFastScanTimer_;
    Instant fastScanLastEnd_, lastMigration_;  // at first the start of the device
};
