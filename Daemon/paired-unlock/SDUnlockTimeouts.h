#pragma once

#include "platform/queues/Time.h"

// How long a message may take to arrive.
inline constexpr Duration SDUnlockStandardSendTimeout = 45s, SDUnlockLongTermKeySendTimeout = 45s,
                          SDUnlockStateRequestSendTimeout = 10s, SDUnlockStartLTKTimeout = 75s;

// How long a side waits for the next message of an unlock, and how much more the watch gets for its wrist.
inline constexpr Duration SDUnlockSessionResponseTimeout = 45s, SDUnlockWristAndMotionDetectionTimeout = 20s;

// After this no answer to a message of the standard time-out can come any more.
inline constexpr Duration SDUnlockRoundTripTimeout = 2 * SDUnlockStandardSendTimeout + 5s;
