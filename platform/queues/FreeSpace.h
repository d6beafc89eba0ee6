#pragma once

#include "platform/values/Files.h"

// Of each volume this much stays free, whatever is fetched or received: on a full device no message arrives and no
// setting can be changed.
inline constexpr std::int64_t freeSpaceReserve = 20 << 20;

// What may still be written to the folder's volume without touching the reserve; may be negative. The folder may be
// one that is yet to be made.
Result<std::int64_t> spaceAboveReserve(const Path& folder);

// What a test publishes in a program to limit that.
struct DiskTrouble {
    std::int64_t space = 0;
};
