#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

namespace bluetooth {

// Something that this device has paired with by itself: an accessory, or a device that showed a PIN. Keys belong in the
// keychain, not here.
struct PairedThing {
    Uuid identifier;  // its Bluetooth identifier
    std::string name;
    Bytes address;
    std::int64_t productIdentifier = 0, colorCode = 0;
    std::vector<std::string> tags;

    bool operator==(const PairedThing&) const = default;
    static void fields(auto& thing, auto field) {
        field("identifier", thing.identifier);
        field("name", thing.name);
        field("address", thing.address);
        field("productIdentifier", thing.productIdentifier);
        field("colorCode", thing.colorCode);
        field("tags", thing.tags);
    }
};

// The device's lasting list of them, for all its programs. Cheap to make; for any thread. Each query reads the file.
class PairedThings {
public:
    explicit PairedThings(const Device& device = Device::current()) : device_(device) {}

    std::vector<PairedThing> all() const;  // in the order in which they were first added
    Result<std::vector<PairedThing>> load() const;
    std::optional<PairedThing> find(const Uuid& identifier) const;

    // On a queue of a program that has a line to the launcher the observers are told.
    Result<void> add(const PairedThing& thing) const;  // in place of one with its identifier
    Result<void> remove(const Uuid& identifier) const;

    Subscription observe(std::shared_ptr<Queue> queue, Task changed) const;  // quick changes may merge

private:
    Result<void> change(const std::function<void(std::vector<PairedThing>&)>& edit) const;

    const Device& device_;
};

}  // namespace bluetooth
