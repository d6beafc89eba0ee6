#pragma once

#include "platform/values/Date.h"

// Stored dates beside a clock that may have been set since. One that lies ahead is a wrong clock's, and has long
// passed. None is ever rewritten, and by no date alone is anything given up or deleted.

inline bool liesAhead(Date date, Date now) { return date > now.plusSeconds(60); }

// For what is due then: it was never set further ahead than by that.
inline bool hasCome(Date due, Date now, double secondsAheadMax) {
    return now >= due || due > now.plusSeconds(secondsAheadMax);
}
