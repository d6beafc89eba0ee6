#include "platform/keystore/Vaultine.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/warden/WardenHold.h"

namespace {
constexpr Log vaultineLog{"vaultine"};
}

int VTNUnlockDevice(ByteView passcode) {
    const Error error = DeviceLock().unlock(passcode).error();
    if (!error) return kVTNSuccess;
    vaultineLog.notice("Not unlocked: %{public}s", error.description());
    return error.is(posix::domain, posix::accessDenied) ? kVTNWrongPasscode : kVTNError;
}

int VTNDeviceUnlockedSinceBoot() { return Facts().wasUnlockedSinceBoot(); }

Result<Subscription> VTNDeviceLockAssertion(const Dictionary& options) {
    const Duration timeout = fromSeconds(options.get(kVTNAssertionTimeout, 0.0));
    if (options.get(kVTNAssertionKey, "") != kVTNAssertionHoldUnlocked || timeout <= 0s)
        return posixError(posix::invalidArgument, "a lock assertion needs its kind and a time-out");

    // A wardend that has died cannot see to the lock that it had put off.
    const auto hold =
        std::make_shared<WardenHold>(heldKind::unlockedBag, Program::current().makeQueue("lock assertion"), [] {
            if (const Error error = DeviceLock().finishDeferredLock().error())
                vaultineLog.error("Cannot lock the key bag: %{public}s", error.description());
        });
    TRY(hold->hold({}, timeout));
    return Subscription([hold] {});
}
