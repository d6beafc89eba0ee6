/*
 * Turns seconds into nanoseconds and adds delays to instants, stopping at the ends of the range.
 */
#include "platform/queues/Time.h"

#include <cmath>

Duration fromSeconds(double seconds) {
    const double nanoseconds = seconds * 1e9;
    if (std::isnan(nanoseconds)) return {};
    if (std::abs(nanoseconds) >= 0x1p63) return nanoseconds > 0 ? forever : -forever;
    return Duration(std::llround(nanoseconds));
}

Instant later(Instant instant, Duration delay) {
    if (delay <= Duration::zero()) return instant;
    // Compares with the room left, since adding first could overflow.
    return delay < Instant::max() - instant ? instant + delay : Instant::max();
}
