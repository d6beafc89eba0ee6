#pragma once

#include "platform/values/Result.h"

// Keeps the things of one kind, on the main queue. When it is made nothing is held, so it first clears up after an
// earlier life of wardend.
struct Keeper {
    using HoldID = std::uint64_t;  // later holds have greater ones

    virtual ~Keeper() = default;

    virtual Result<void> hold(HoldID hold, const Dictionary& details) = 0;  // also for one that it has already
    virtual void release(HoldID hold) = 0;
};
