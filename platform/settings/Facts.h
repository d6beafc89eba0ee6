#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/settings/FactList.h"

struct FactInfo {
    enum class Lasts { always, untilRestart };

    std::string_view name;
    Value (*fallback)();  // also tells the kind
    Lasts lasts;
    std::string_view meaning;
};

template <class T>
struct Fact : FactInfo {};

namespace facts {
#define DECLARE_FACT(constant, name, Kind, fallback, lasts, meaning) extern const Fact<Kind> constant;
DEVICE_FACTS(DECLARE_FACT)
#undef DECLARE_FACT

std::span<const FactInfo* const> all();
const FactInfo* named(std::string_view name);

// The values of lockState.
inline constexpr std::int64_t bagUnlocked = 0, bagLocked = 1, bagLocking = 2, bagDisabled = 3;
}  // namespace facts

// What a device is and what state it is in: `Facts().get(facts::lockState)`. They lie in its folder and can be changed
// while it runs. Cheap to make; reading is for any thread, and reads the file.
class Facts {
public:
    explicit Facts(const Device& device = Device::current()) : device_(device) {}

    template <class T>
    T get(const Fact<T>& fact) const {
        return *value(fact).template to<T>();
    }
    Value value(const FactInfo& fact) const;

    // Null goes back to the default; a value of another kind is refused. On a queue of a program that has a line to
    // the launcher the observers are told.
    Result<void> set(const FactInfo& fact, Value value) const;

    // The handler comes on the queue whenever the value differs from the one before; quick changes may merge.
    Subscription observe(const FactInfo& fact, std::shared_ptr<Queue> queue, Task changed) const;

    bool wasUnlockedSinceBoot() const;  // unlocked or without a passcode, now or earlier since the device started

private:
    const Device& device_;
};
