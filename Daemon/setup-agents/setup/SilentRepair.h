#pragma once

#include "platform/queues/Lifetime.h"
#include "vuvidir/SFDeviceRepair.h"

// Mends one paired device that advertises problems, without a card, for as long as management allows it. Lives on the
// agent's queue.
class SilentRepair {
public:
    // `succeeded`: the next device may have its turn.
    SilentRepair(std::shared_ptr<Queue> queue, Task succeeded)
        : queue_(std::move(queue)), succeeded_(std::move(succeeded)) {}

    void start(const SFDevice& device);  // in place of a repair that is under way
    void stop();
    std::string state() const;

private:
    void progress(std::uint32_t event, const Dictionary& info);

    const std::shared_ptr<Queue> queue_;
    const Task succeeded_;
    std::unique_ptr<SFDeviceRepairSession> session_;
    Subscription prohibition_;
};
