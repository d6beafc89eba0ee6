#include "Daemon/auto-unlock/KeyState.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "vuvidir/SFAutoUnlockErrors.h"

KeyState KeyState::current() {
    const Facts known = Facts().snapshot();
    const std::int64_t bag = known.get(facts::lockState);
    const std::string wrist = known.get(facts::wrist);
    return {.hasPasscode = DeviceLock().hasPasscode().valueOr(false),
            .unlocked = bag == facts::bagUnlocked,
            .onWrist = wrist == "on",
            .wristDetectDisabled = wrist == "undetected",
            .lost = known.get(facts::lostMode)};
}

Error KeyState::refusal() const {
    using namespace autoUnlockCode;
    if (!hasPasscode || wristDetectDisabled || lost || SDAutoUnlockDisallowedDueToManagement())
        return autoUnlockError(watchNotReady, "Watch not in state to perform Auto Unlock");
    if (!unlocked && !onWrist) return autoUnlockError(watchLockedOffWrist, "Watch locked and off wrist");
    if (!onWrist) return autoUnlockError(watchOffWrist, "Watch off wrist");
    if (!unlocked) return autoUnlockError(deviceLocked, "Device locked");
    return {};
}
