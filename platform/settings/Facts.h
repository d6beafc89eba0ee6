#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

class SettingsFile;
class UrgentFacts;

inline constexpr const char* factsChangedName = "com.velmar.device.factsChanged";  // posted after each change

struct FactInfo {
    enum class Lasts { always, untilRestart };

    std::string_view name;
    Value (*fallback)();  // also tells the kind
    Lasts lasts;
    std::string_view meaning;
    std::string_view words = {};  // those that its text is one of, with blanks between; empty: any text
};

template <class T>
struct Fact : FactInfo {};

using FactValues = std::vector<std::pair<const FactInfo*, Value>>;

struct FactTopic {
    std::string_view title;
    std::span<const FactInfo* const> facts;
};

// Defines the facts of one topic in the namespace `facts`. LIST is a macro with one row for each of them:
// FACT(constant, name, kind, default, lasts, meaning) or, with its words, FACT(..., meaning, words). The kind is bool,
// std::int64_t, std::string, Array or Dictionary. A fact lasts `always`, or `untilRestart` of the device. The defaults
// are those of a Linux computer.
#define FACT_TOPIC(topic, title, LIST)                                  \
    namespace facts {                                                   \
    LIST(FACT_DEFINITION)                                               \
    inline constexpr const FactInfo* topic##List[]{LIST(FACT_ADDRESS)}; \
    inline constexpr FactTopic topic{title, topic##List};               \
    }
#define FACT_DEFINITION(constant, name, Kind, fallback, lasts, ...) \
    inline Value constant##Default() { return Kind(fallback); }     \
    inline constexpr Fact<Kind> constant{{name, constant##Default, FactInfo::Lasts::lasts, __VA_ARGS__}};
#define FACT_ADDRESS(constant, ...) &constant,

// What a device is and what state it is in: `Facts().get(facts::lockState)`. They lie in its folder and can be changed
// while it runs. Cheap to make; reading is for any thread.
class Facts {
public:
    explicit Facts(const Device& device = Device::current()) : device_(device) {}

    template <class T>
    T get(const Fact<T>& fact) const {
        return *value(fact).template to<T>();
    }
    Value value(const FactInfo& fact) const;
    Facts snapshot() const;  // for reading many: answers those that last `always` as they are now, without the file
    // The same, for whoever deletes, sends or signs out by them: nothing may look signed out because a read has failed.
    Result<Facts> read() const;

    // Null goes back to the default; a value of another kind is refused. On a queue of a program that has a line to
    // the launcher the observers are told.
    Result<void> set(const FactInfo& fact, Value value) const;
    // Several that last equally long, in one write: nobody ever finds some of them changed and others not.
    Result<void> change(const FactValues& values) const;
    // Reads, changes and writes with no other writer in between. The change must neither wait nor write to facts.
    template <class T>
    Result<void> update(const Fact<T>& fact, const std::type_identity_t<std::function<void(T&)>>& change) const {
        return updateValue(fact, [&](Value& value) { change(*value.template as<T>()); });
    }

    // The handler comes on the queue whenever the value differs from the one before; quick changes may merge.
    Subscription observe(const FactInfo& fact, std::shared_ptr<Queue> queue, Task changed) const;
    Subscription observeAny(std::shared_ptr<Queue> queue, Task mayHaveChanged) const;

    bool isUnlocked() const;            // the key bag is unlocked or disabled
    bool wasUnlockedSinceBoot() const;  // unlocked or without a passcode, now or earlier since the device started

    SettingsFile file(FactInfo::Lasts lasts) const;  // who writes to it tells no observer
    // So that the device can be locked and unlocked on a full disk. At the device's start: also takes over the lock of
    // an earlier version, or fails.
    Result<void> makeRoomForLock() const;

private:
    UrgentFacts urgent(FactInfo::Lasts lasts) const;
    Facts keeping(Dictionary lasting) const;
    Result<void> setLockState(Value state) const;
    Result<void> updateValue(const FactInfo& fact, const std::function<void(Value&)>& change) const;

    const Device& device_;
    std::optional<Dictionary> lasting_;  // of a snapshot
};
