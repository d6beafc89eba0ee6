#include "platform/pairing/PairedRegistryDevice.h"

#include <algorithm>

#include "platform/values/Text.h"

Value PairedRegistryDevice::valueForProperty(std::string_view property) const {
    const std::lock_guard lock(mutex_);
    return properties_.at(property);
}

std::string PairedRegistryDevice::description() const {
    const std::lock_guard lock(mutex_);
    return "<PairedRegistryDevice: " + properties_.description() + ">";
}

Subscription PairedRegistryDevice::registerForPropertyChanges(std::vector<std::string_view> properties,
                                                              PropertyChanged block) {
    const std::lock_guard lock(mutex_);
    const std::uint64_t number = ++lastObserver_;
    observers_[number] = {{properties.begin(), properties.end()}, std::move(block)};
    return Subscription(weakly(this, [number](PairedRegistryDevice& self) {
        decltype(observers_)::node_type removed;  // dies after the lock
        const std::lock_guard lock(self.mutex_);
        removed = self.observers_.extract(number);
    }));
}

void PairedRegistryDevice::update(Dictionary properties) {
    const std::lock_guard lock(mutex_);
    properties_ = std::move(properties);
}

void PairedRegistryDevice::tellObservers() {
    std::unique_lock lock(mutex_);
    const Dictionary now = properties_, before = std::exchange(told_, now);
    const auto observers = observers_;
    for (const Entry& property : now) {
        if (property.value == before.at(property.key)) continue;
        for (const auto& [number, observer] : observers) {
            if (!observers_.contains(number) || !std::ranges::count(observer.properties, property.key)) continue;
            lock.unlock();
            observer.block(*this, property.key, property.value);
            lock.lock();
        }
    }
}

std::uint32_t PairedRegistryWrivosVersionForRemoteDevice(const PairedRegistryDevice& device) {
    const Value version = device.valueForProperty(PairedRegistryDevicePropertySystemVersion);
    std::vector<std::string> numbers = split(version.to<std::string>().value_or(""), '.');
    numbers.resize(3, "0");
    const auto major = parseNumber<std::uint16_t>(numbers[0]);
    const auto minor = parseNumber<std::uint8_t>(numbers[1]), patch = parseNumber<std::uint8_t>(numbers[2]);
    return major && minor && patch ? *major * 65536u + *minor * 256u + *patch : 0;
}
