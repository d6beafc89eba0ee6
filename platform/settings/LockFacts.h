#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define LOCK_FACTS(FACT) \
    FACT(lockState, "lock-state", std::int64_t, 0, always, "The key bag: 0 unlocked, 1 locked, 2 locking, 3 disabled") \
    FACT(unlockedSinceBoot, "unlocked-since-boot", bool, false, untilRestart, "Set by itself when the key bag leaves the state unlocked") \
    FACT(escrowRecordsDropped, "escrow-records-dropped", bool, false, untilRestart, "Set by the key store: no peer unlocks the key bag until it was unlocked here again")
// clang-format on

FACT_TOPIC(lockTopic, "Key bag", LOCK_FACTS)

namespace facts {
// The values of lockState.
inline constexpr std::int64_t bagUnlocked = 0, bagLocked = 1, bagLocking = 2, bagDisabled = 3;
}  // namespace facts
