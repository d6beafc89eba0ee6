#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/settings/LockFacts.h"

// The key bag as programs see it. The notify names are in LockFacts.h. For any queue.

inline constexpr int kVTNSuccess = 0, kVTNError = -1, kVTNWrongPasscode = -3;

// Unlocks bag and screen. Succeeds only for the right passcode, also on a device that is unlocked.
int VTNUnlockDevice(ByteView passcode);

int VTNDeviceUnlockedSinceBoot();  // 1 or 0

inline constexpr std::string_view kVTNAssertionKey = "VTNAssertionKey", kVTNAssertionHoldUnlocked = "HoldUnlocked";
inline constexpr std::string_view kVTNAssertionTimeout = "VTNAssertionTimeout";  // seconds

// While the handle lives, at most for the time-out, a lock locks only the screen. Needs both options, and is refused
// unless the bag is unlocked. Waits for wardend.
Result<Subscription> VTNDeviceLockAssertion(const Dictionary& options);
