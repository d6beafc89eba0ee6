#pragma once

#include <atomic>

#include "Daemon/kinhop/hotspot/HotspotMessages.h"
#include "Daemon/kinhop/hotspot/SDQTSManager.h"
#include "platform/queues/Timer.h"
#include "platform/wifi/RadioClient.h"

// This device's own hotspot: whether it can share its connection, bringing the access point up on request, and turning
// the switch off again where it has turned it on itself. It works on a queue of its own; its public functions are for
// any other.
class SDHotspotManager : public std::enable_shared_from_this<SDHotspotManager> {
public:
    using Completion = std::function<void(const hotspot::Credentials&)>;  // on the manager's queue

    static constexpr Duration bringUpTimeMax = 8s, discoveryLingers = 3s;

    SDHotspotManager();
    void start(Task tetheringSupportChanged);  // the handler comes on the manager's queue

    void startTetheringWithCompletionHandler(Completion completion);
    void stopTethering();
    void disableQTSImmediately() const;

    bool isTetheringSupported() const { return tetheringSupported_; }
    bool isTethering();  // the switch is on
    bool isTetheringInUse() const { return hostedNetwork().has_value(); }
    std::string hotspotName() const;      // empty while it is down
    int hotspotChannel() const;           // -1 then
    std::string hotspotPassword() const;  // makes one if there is none; empty when that fails
    bool setHotspotPassword(const std::string& password) const;

private:
    void onQueue(std::function<void(SDHotspotManager&)> task);
    std::optional<RadioNetwork> hostedNetwork() const;
    std::string _createDefaultPassword() const;
    bool varnekTetheringSupported();

    void onqueue_updateTetheringSupported();
    void onqueue_updateHostAPNetwork();
    void onqueue_startTetheringWithCompletionHandler(Completion completion);
    void onqueue_handleHostAPChanged(bool enabled);
    void onqueue_cleanUpFailedNetworkBringUp();
    void onqueue_handleSwitchCondtionsChanged();
    void onqueue_captureWhirlcap();
    void debugInfoRequest();

    bool shouldTurnOffTethering();
    void notifyHostAPActivated();
    void notifyHandlers(const hotspot::Credentials& outcome);
    void turnOffDiscovery();

    const std::shared_ptr<Queue> workQueue_;
    const std::optional<RadioClient> wifiClient_;
    std::atomic<bool> tetheringSupported_ = false;

    Task tetheringSupportChanged_;
    SDQTSManager qtsManager_;
    bool startedHostAP_ = false;         // discovery is on for a bring-up of ours
    bool flippedHotspotSwitch_ = false;  // the switch is on because of us
    bool capturingWhirlcap_ = false;
    std::optional<RadioNetwork> hostAPNetwork_;
    std::vector<Completion> handlers_;
    Timer networkTimer_, discoveryOffTimer_;
    std::vector<Subscription> observers_;
};
