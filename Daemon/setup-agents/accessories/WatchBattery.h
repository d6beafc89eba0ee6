#pragma once

#include <deque>

#include "Daemon/setup-agents/accessories/WatchMessage.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

class PairedRegistryDevice;

// The active watch's battery as a power source of this phone, under the watch's present name. Lives on the paired
// device agent's queue.
class WatchBattery {
public:
    explicit WatchBattery(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void update(const WatchMessage::Power& power, std::optional<std::int64_t> updateID);
    void withdraw();
    bool isPublished() const { return source_.has_value(); }

private:
    bool isSecondCopy(std::int64_t updateID);
    void observeName(PairedRegistryDevice& watch);
    void rename(const std::string& name);

    const std::shared_ptr<Queue> queue_;
    std::optional<SFPowerSource> source_;
    std::deque<std::int64_t> messageIDs_;  // of the updates that have come once
    Subscription nameChanges_;
    Lifetime lifetime_;
};
