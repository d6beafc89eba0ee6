#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Descriptor.h"
#include "platform/values/Value.h"

using PowerAssertionID = std::uint32_t;  // 0 is none

// The reasons for which a program wants its device to stay awake. A device never falls asleep by itself, but the
// computer that it runs on may: with the fact `keep-awake`, that is told for as long as any is held. For any thread.
class PowerAssertions : public std::enable_shared_from_this<PowerAssertions> {
public:
    PowerAssertions();

    static std::shared_ptr<PowerAssertions> current();

    PowerAssertionID create(Dictionary properties, Duration limit = forever);  // after that it releases itself
    void release(PowerAssertionID assertion);                                  // an unknown one is ignored
    std::vector<Dictionary> held() const;

private:
    void changed();
    void inhibitIdleSleep();

    mutable std::mutex mutex_;
    std::map<PowerAssertionID, Dictionary> held_;
    std::map<PowerAssertionID, Queue::Delayed> limits_;
    PowerAssertionID last_ = 0;

    const std::shared_ptr<Queue> queue_;  // of the members below
    Descriptor inhibitorsInput_;
    Subscription inhibitor_;
    bool failureLogged_ = false;
};
