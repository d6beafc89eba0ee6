#pragma once

#include "Daemon/setup-agents/TriggeredDevices.h"
#include "Daemon/setup-agents/remote/LateLosses.h"
#include "Daemon/setup-agents/remote/SDNotificationManager.h"
#include "vuvidir/SFDeviceDiscovery.h"

// One run of the search for devices that ask for a password: it decides which of them gets a prompt, one at a time and
// each once. The prompts go with it. Lives on the client service's queue; owned by the auto-fill agent.
class AutoFillOffers {
public:
    struct Settings {
        bool prefRateLimitDisabled = false, prefRequiresProx = false, prefPairedTVAllowed = false,
             preventNotifications = false;
    };
    // What the rest of the agent knows.
    struct Surroundings {
        virtual ~Surroundings() = default;
        virtual bool pickerIsShowing() const = 0;
        virtual bool remoteIsNear() const = 0;
        virtual bool uiDelayActive() const = 0;
        virtual std::optional<Uuid> grantingPeer() const = 0;
    };

    AutoFillOffers(std::shared_ptr<Queue> queue, const Settings& settings, const Surroundings& surroundings,
                   SDNotificationManager& notifications);
    ~AutoFillOffers();

    void uiDelayEnded();
    void uiDelayCancelled() { uiDelayDevice_.reset(); }
    void granted(const Uuid& device) { grantedDevices_.insert(device); }  // it may be offered again when it asks anew
    void grantingStopped();

    std::optional<Uuid> deviceWithAddress(std::string_view hex) const;
    std::size_t count() const { return devices_.size(); }
    std::string state() const;

private:
    void deviceFound(const SFDevice& device);
    void deviceChanged(const SFDevice& device);
    void deviceStoppedRequesting(const SFDevice& device);
    bool isOwnTV(const SFDevice& device);
    void uiStartIfNeeded(const SFDevice& device);

    const Settings& settings_;
    const Surroundings& surroundings_;
    SDNotificationManager& notifications_;
    SFDeviceDiscovery deviceDiscovery_;
    std::map<Uuid, SFDevice> devices_;
    TriggeredDevices triggeredDevices_;
    std::set<Uuid> grantedDevices_, ignoredTVs_;
    std::optional<SFDevice> uiDelayDevice_;
    std::optional<SFDevice> removalOwed_;  // it stopped asking while its session ran
    LateLosses losses_;
};
