#pragma once

#include <mutex>

#include "platform/queues/Timer.h"
#include "platform/wifi/Hosts.h"
#include "platform/wifi/RadioClient.h"
#include "platform/wifi/Tetherline.h"

namespace wifi {

// Decides when the device's hotspot is up: a second after switch and discovery are both on, and until the switch or
// Wi-Fi goes off, management forbids it, there is no connection left to share, or it has been idle without discovery.
// Lives on the radio's queue.
class AccessPoint {
public:
    static constexpr Duration bringUpTime = 1s;
    static constexpr int channel = 6;

    AccessPoint(std::shared_ptr<Queue> queue, Tetherline& tetherline);

    std::function<void(bool up)> stateChanged;

    std::optional<RadioNetwork> network() const;  // for any thread
    std::int64_t hostCount() const { return hosts_ ? hosts_->count() : 0; }
    bool discovery() const { return discovery_; }

    void setDiscovery(bool on);
    void discoverUntilUp();  // what the settings do with the switch
    void takeDown();         // it comes up again only if discovery is on
    void update();           // after a change of the switch or of a fact

private:
    void bringUp();
    void announce(std::optional<RadioNetwork> network);

    const std::shared_ptr<Queue> queue_;
    Tetherline& tetherline_;
    bool discovery_ = false, discoversUntilUp_ = false;
    std::optional<Hosts> hosts_;  // while it is up
    Timer comingUp_, idle_;

    mutable std::mutex mutex_;
    std::optional<RadioNetwork> network_;
    Lifetime lifetime_;
};

}  // namespace wifi
