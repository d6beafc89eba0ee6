#pragma once

#include <map>

#include "Daemon/nearby/power/SDBLEPowerSourceContainer.h"
#include "vuvidir/nearby/SFDevice.h"

// Publishes the batteries of paired headphones as power sources, each until some time after its last sighting. Lives on
// the agent's queue.
class HeadphoneBatteries {
public:
    explicit HeadphoneBatteries(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void update(const SFDevice& device, std::uint32_t changes);  // SFDeviceChangeFlags
    void withdrawAll();
    std::string state() const;

private:
    using Key = std::pair<std::string, SFBatteryInfo::Type>;  // the group, and which of its batteries

    const std::shared_ptr<Queue> queue_;
    std::map<Key, SDBLEPowerSourceContainer> powerSourceContainers_;
};
