#pragma once

#include "Daemon/setup-agents/remote/KeyboardPeers.h"
#include "Daemon/setup-agents/remote/LateLosses.h"
#include "Daemon/setup-agents/remote/SDNotificationManager.h"
#include "vuvidir/SFDeviceDiscovery.h"

// The client role, for as long as it lives: it looks for accepted devices that need a keyboard, and has one
// notification posted for each need. Lives on the client service's queue; owned by the remote interaction agent.
class KeyboardOffers {
public:
    struct Settings {
        KeyboardPeers peers;
        int rssiThreshold = 0;  // 0 and above: any signal will do
        bool preventNotifications = false;
    };

    KeyboardOffers(std::shared_ptr<Queue> queue, const Settings& settings, SDNotificationManager& notifications);
    ~KeyboardOffers();

    void update();  // the settings or the account's devices may have changed
    std::vector<SFDevice> devices() const;

private:
    struct Offer {
        SFDevice device;
        std::optional<Timer> endTimer;
    };

    void updateFilter();
    void clientDeviceFound(const SFDevice& device);
    void clientUpdateCoalesceTimerForDevice(Offer& offer, const SFDevice& device);
    void withdraw(SFDevice device);

    const Settings& settings_;
    SDNotificationManager& notifications_;
    SFDeviceDiscovery deviceDiscovery_;
    std::map<Uuid, Offer> offers_;
    LateLosses losses_;
    std::vector<Subscription> accountChanges_;
};
