#pragma once

#include <map>
#include <set>

#include "Daemon/setup-agents/TriggeredDevices.h"
#include "platform/sensors/BrambleSystemMonitor.h"
#include "vuvidir/SFDeviceDiscovery.h"

class SetupCards;
class SilentRepair;
struct SetupCard;
struct SetupPreferences;

// Watches the devices that advertise an action, and reacts once to each that comes close at a good moment; of most
// action types only to the first device. Lives on the agent's queue, for as long as its client is enabled.
class SetupTriggers {
public:
    SetupTriggers(std::shared_ptr<Queue> queue, const SetupPreferences& preferences, SetupCards& cards,
                  SilentRepair& repair);

    void startDiscovery();
    void stopDiscovery(const char* reason);  // forgets all devices, so that each is offered again
    bool discovering() const { return deviceDiscovery_.has_value(); }

    void rearm(std::uint32_t actionType) { firedTypes_.erase(actionType); }  // for further devices
    void resetAfterWiFiConnects() { renableR417SetupAfterWiFi_ = true; }

    // The last phone that was triggered, else the last device; nullptr: none.
    const SFDevice* deviceToRetrigger() const;

    std::string summary() const;
    std::string deviceLines() const;

private:
    void deviceFound(const SFDevice& device);
    void needEnded(const SFDevice& device);
    void deviceLost(const SFDevice& device);
    bool mayTrigger(const SFDevice& device) const;

    // Each answers whether it has acted.
    bool react(const SFDevice& device);
    bool offerSetup(const SFDevice& device, const char* name, const SetupCard& card);
    bool offerPhoneSetup(const SFDevice& device);
    bool offerPassword(const SFDevice& device);
    bool repairSilently(const SFDevice& device);
    bool isFirstAndAllowed(const SFDevice& device, const char* name) const;

    void watchForResets();
    void resetTriggers(const char* reason = nullptr);

    const std::shared_ptr<Queue> queue_;
    const SetupPreferences& preferences_;
    SetupCards& cards_;
    SilentRepair& repair_;

    std::optional<SFDeviceDiscovery> deviceDiscovery_;
    std::map<Uuid, SFDevice> devices_;  // those that need something
    TriggeredDevices triggeredDevices_;
    std::set<std::uint32_t> firedTypes_;

    bool renableR417SetupAfterWiFi_ = false, dxa2Enabled_ = false;
    BrambleSystemMonitor systemMonitor_;
    Subscription signIns_, storeAccountChanges_;
};
