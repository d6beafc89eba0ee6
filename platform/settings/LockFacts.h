#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define LOCK_FACTS(FACT) \
    FACT(lockState, "lock-state", std::int64_t, 0, always, "The key bag: 0 unlocked, 1 locked, 2 locking, 3 disabled") \
    FACT(unlockedSinceBoot, "unlocked-since-boot", bool, false, untilRestart, "Set by itself when the key bag leaves the state unlocked") \
    FACT(lockDeferred, "lock-deferred", bool, false, always, "Set by itself: the device was locked while an assertion held the key bag unlocked") \
    FACT(escrowRecordsDropped, "escrow-records-dropped", bool, false, untilRestart, "Set by the key store: no peer unlocks the key bag until it was unlocked here again") \
    FACT(wristSeen, "wrist-seen", std::string, "", untilRestart, "Set by itself: the fact wrist when conveyd last looked")
// clang-format on

FACT_TOPIC(lockTopic, "Key bag", LOCK_FACTS)

namespace facts {
// The values of lockState.
inline constexpr std::int64_t bagUnlocked = 0, bagLocked = 1, bagLocking = 2, bagDisabled = 3;
}  // namespace facts

// Notify names. They are posted after the facts have changed, whoever has changed them.
inline constexpr char kVaultineLockStatusNotifyToken[] = "com.velmar.vaultined.lock_status";
inline constexpr char kVaultineFirstUnlockNotifyToken[] = "com.velmar.vaultined.first_unlock";
