#pragma once

#include <algorithm>

#include "vuvidir/nearby/SFDevice.h"

// The devices that an agent has acted on, as they were then, the latest last. Beyond the bound the oldest is forgotten.
class TriggeredDevices {
public:
    static constexpr std::size_t countMax = 1024;

    const SFDevice* find(const Uuid& identifier) const {
        const auto found = std::ranges::find(devices_, identifier, &SFDevice::identifier);
        return found == devices_.end() ? nullptr : &*found;
    }
    void add(const SFDevice& device) {
        remove(device.identifier);
        if (devices_.size() == countMax) devices_.erase(devices_.begin());
        devices_.push_back(device);
    }
    void update(const SFDevice& device) {  // keeps its place, if it has one
        const auto found = std::ranges::find(devices_, device.identifier, &SFDevice::identifier);
        found == devices_.end() ? add(device) : void(*found = device);
    }
    void remove(const Uuid& identifier) {
        std::erase_if(devices_, [&](const SFDevice& each) { return each.identifier == identifier; });
    }
    void clear() { devices_.clear(); }
    const std::vector<SFDevice>& all() const { return devices_; }

private:
    std::vector<SFDevice> devices_;
};
