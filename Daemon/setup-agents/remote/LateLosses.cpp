#include "Daemon/setup-agents/remote/LateLosses.h"

#include "Daemon/status/SDStatusMonitor.h"

LateLosses::LateLosses(std::shared_ptr<Queue> queue, std::function<void(const SFDevice&)> lost)
    : queue_(std::move(queue)), lost_(std::move(lost)) {}

void LateLosses::reported(const SFDevice& device) {
    if (SDStatusMonitor::sharedMonitor()->bluetoothEnabled()) return lost_(device);
    const auto timeIsOver = [this, device] {
        const SFDevice gone = device;
        late_.erase(gone.identifier);
        lost_(gone);
    };
    late_.try_emplace(device.identifier, queue_, timeIsOver).first->second.arm(gapMax);
}
