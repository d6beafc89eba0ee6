#pragma once

#include "platform/queues/Time.h"

// For how long the computer has slept since it was started. An engine's time stands still meanwhile, and its wall clock
// goes on.
Duration timeAsleep();

// What a test publishes in a program in place of that.
struct TimeAsleep {
    Duration value{};
};
