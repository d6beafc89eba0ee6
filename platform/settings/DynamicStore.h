#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

inline constexpr std::string_view dynamicStoreChangedName = "com.velmar.device.dynamicStoreChanged";

// Values by key, for all programs of a device, until it restarts. They are what a property list holds. A write is there
// for everybody when it returns. Cheap to make, and for any thread.
class DynamicStore {
public:
    explicit DynamicStore(const Device& device = Device::current()) : device_(device) {}

    Value copy(std::string_view key) const;  // null: there is none
    Dictionary copyAll() const;

    Result<void> set(std::string_view key, Value value) const;
    Result<void> remove(std::string_view key) const { return set(key, {}); }
    // Reads, changes and writes with no other writer in between. Null stands for "none" both ways. The change must
    // neither wait nor write to the store.
    Result<void> update(std::string_view key, const std::function<void(Value&)>& change) const;

    // The handler comes on the queue after one of the values has changed; quick changes may merge.
    Subscription watch(std::vector<std::string> keys, std::shared_ptr<Queue> queue, Task changed) const;

private:
    const Device& device_;
};
