#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

// An engine whose wall clock is its own, and not the kernel's.
class SettableWallClock {
public:
    virtual Subscription observeWallClock(Task wasSet) = 0;  // the handler runs off the queues

protected:
    ~SettableWallClock() = default;
};
