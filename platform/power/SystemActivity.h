#pragma once

#include <mutex>

#include "platform/power/PowerAssertions.h"

// A power assertion that also asks the device to call off a sleep that it has announced. Held until it is destroyed.
class SystemActivityAssertion {
public:
    enum class SystemState { awake = 0, sleepNotReverted = 1 };

    explicit SystemActivityAssertion(std::string_view name);
    SystemActivityAssertion(const SystemActivityAssertion&) = delete;
    ~SystemActivityAssertion();

private:
    const std::shared_ptr<PowerAssertions> assertions_ = PowerAssertions::current();

public:
    const PowerAssertionID identifier;
    const SystemState systemState;  // when it was declared; the fact `asleep` is never called off
};

// Notes when the device wakes, from the moment at which a program first asks for it. For any thread.
class SystemWakes : public std::enable_shared_from_this<SystemWakes> {
public:
    static std::shared_ptr<SystemWakes> current();

    std::optional<Date> lastWakeTime() const;

    void published();

private:
    mutable std::mutex mutex_;
    std::optional<Date> lastWake_;
    Subscription changes_;
};
