#pragma once

#include <map>
#include <mutex>

#include "platform/values/Value.h"

using PowerAssertionID = std::uint32_t;  // 0 is none

// The reasons for which a program wants its device to stay awake. They are only recorded: a device never falls asleep
// by itself, and the computer that it runs on is not told. For any thread.
class PowerAssertions {
public:
    static std::shared_ptr<PowerAssertions> current();

    PowerAssertionID create(Dictionary properties);
    void release(PowerAssertionID assertion);  // an unknown one is ignored
    std::vector<Dictionary> held() const;

private:
    mutable std::mutex mutex_;
    std::map<PowerAssertionID, Dictionary> held_;
    PowerAssertionID last_ = 0;
};
