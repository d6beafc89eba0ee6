#pragma once

#include <map>

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/TriggeredDevices.h"
#include "Daemon/setup-agents/accessories/FastScanWindow.h"
#include "Daemon/setup-agents/accessories/HeadphoneBatteries.h"
#include "Daemon/setup-agents/accessories/HeadphoneCards.h"
#include "Daemon/setup-agents/accessories/ProximityPreferences.h"

class SDStatusMonitor;

// Raises one card for headphones that come close, to pair or repair them or to show their batteries, and none again
// until their lid has been closed or the screen has been off. Lives on the client service's queue.
class SDProximityPairingAgent {
public:
    explicit SDProximityPairingAgent(std::shared_ptr<Queue> queue);

    void prefsChanged();  // the first call starts it

    Error retriggerProximityPairing();
    Subscription bluetoothUserInteractionStart();  // only counted

    // See TrialHeadphones. No gate holds these back.
    void testPairingUI(std::string_view parameters);
    void testStatusUI(std::string_view parameters);

    std::string description() const;

private:
    void update();
    void watchScreenAndLock();
    void startDiscovery();
    void stopDiscovery(const char* reason, const char* fastScanReason);

    void deviceSighted(const SFDevice& device, std::uint32_t changes);
    bool rearmIfTriggered(const SFDevice& device);  // answers whether it was triggered
    bool eitherSaysClosed(const SFDevice& device) const;
    void considerPairing(const SFDevice& device);
    void considerStatus(const SFDevice& device);
    // The threshold that the device's signal has reached. If it has not, `hurries` opens a fast scan.
    std::optional<int> reachedThreshold(const SFDevice& device, int preferred, SDNearbyAgent::ProximityType type,
                                        bool hurries);
    void trigger(const SFDevice& device, int threshold, const char* logFormat, const char* fastScanReason);

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> statusMonitor_;
    ProximityPreferences preferences_;

    std::optional<SFDeviceDiscovery> deviceDiscovery_;
    FastScanWindow fastScan_{queue_, deviceDiscovery_};
    std::map<Uuid, SFDevice> devices_;
    TriggeredDevices triggeredDevices_;
    HeadphoneCards cards_{queue_};
    HeadphoneBatteries batteries_{queue_};

    int bluetoothUserInteractionClients_ = 0;
    Subscription screenChanges_, lockChanges_;
    Lifetime lifetime_;
};
