#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/wifi/Tetherline.h"

// The daemon's view of the tethering service: its switch, its reason and its hosts, as last read from the dynamic
// store. Lives on its queue, but may be made on another.
class SDQTSManager {
public:
    struct State {
        std::int32_t state = kTetherlineStateUnknown, reason = 0;
        std::int64_t connectedHosts = 0;

        bool operator==(const State&) const = default;
    };

    // The handler comes later, after each real change.
    SDQTSManager(std::shared_ptr<Queue> queue, Task qtsStateChanged);

    State getState();
    std::int64_t connectedHosts() { return cached().connectedHosts; }
    bool hostIsOnlyUSBEthernet();

    void setState(std::int32_t state);  // the cache has it when this returns
    void handleQTSStateChanged();       // reads the store now

private:
    const State& cached();
    State readQTSState() const;

    const std::shared_ptr<Queue> queue_;
    const Task qtsStateChanged_;
    State state_;
    bool needStateUpdate_ = true;
    Subscription storeChanges_;
    Lifetime lifetime_;
};
