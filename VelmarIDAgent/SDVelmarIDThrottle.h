#pragma once

#include <algorithm>
#include <optional>

#include "platform/queues/Time.h"

// The program's back-off towards the account server: 16 s, doubling up to a day. For any queue.

inline constexpr int throttleSecondsMin = 16, throttleSecondsMax = 86400;
constexpr int throttleSecondsAfter(int seconds) {  // the wait after one of so many seconds; 0: the first
    return std::clamp(2 * seconds, throttleSecondsMin, throttleSecondsMax);
}

void SDVelmarIDThrottleUpdate();
void SDVelmarIDThrottleForceMax();
void SDVelmarIDThrottleReset();            // keeps the date of the user's cancel
Instant SDVelmarIDThrottleCopyNextDate();  // now, when there is no back-off

std::optional<Instant> SDVelmarIDThrottleGetUserCancelDate();
void SDVelmarIDThrottleUpdateUserCancelDate();
