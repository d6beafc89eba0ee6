#pragma once

#include <map>

#include "platform/queues/Timer.h"
#include "vuvidir/nearby/SFDevice.h"

// Puts off the losses that this device's own Bluetooth brings about, so that whoever is still there after a short gap
// was never gone. Lives on its queue.
class LateLosses {
public:
    static constexpr Duration gapMax = 10s;  // as long as any silence

    LateLosses(std::shared_ptr<Queue> queue, std::function<void(const SFDevice&)> lost);

    void reported(const SFDevice& device);
    void sighted(const SFDevice& device) { late_.erase(device.identifier); }

private:
    const std::shared_ptr<Queue> queue_;
    const std::function<void(const SFDevice&)> lost_;
    std::map<Uuid, Timer> late_;
};
