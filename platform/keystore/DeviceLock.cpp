#include "platform/keystore/DeviceLock.h"

#include <fcntl.h>
#include <sys/file.h>

#include "platform/keystore/KeyBag.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"

Result<void> DeviceLock::lock() const {
    const Descriptor turn = TRY(takeTurn());
    TRY(Facts(device_).set(facts::uiLocked, true));
    return lockBagUnlessHeld();
}

Result<void> DeviceLock::lockAtOnce() const {
    const Descriptor turn = TRY(takeTurn());
    const Facts state(device_);
    TRY(state.set(facts::uiLocked, true));
    if (state.get(facts::lockState) == facts::bagDisabled) return {};
    return state.set(facts::lockState, facts::bagLocked);
}

Result<bool> DeviceLock::hasPasscode() const { return vkx::KeyBag::ofDevice(device_)->hasPasscode(); }

Result<void> DeviceLock::setPasscode(ByteView passcode, std::uint32_t rounds) const {
    TRY(vkx::KeyBag::ofDevice(device_)->setPasscode(passcode, rounds));
    const Descriptor turn = TRY(takeTurn());
    const Facts state(device_);
    if (passcode.empty()) return state.set(facts::lockState, facts::bagDisabled);
    if (state.get(facts::lockState) != facts::bagDisabled) return {};
    return state.set(facts::lockState, facts::bagUnlocked);
}

Result<void> DeviceLock::unlock(ByteView passcode) const {
    const auto bag = vkx::KeyBag::ofDevice(device_);
    const bool isRight = TRY(bag->hasPasscode()) ? TRY(bag->acceptsPasscode(passcode)) : passcode.empty();
    if (!isRight) return posixError(posix::accessDenied, "the passcode is wrong");
    return unlockUnchecked();
}

Result<void> DeviceLock::unlockUnchecked() const {
    const Descriptor turn = TRY(takeTurn());
    const Facts state(device_);
    if (state.get(facts::lockState) != facts::bagDisabled) TRY(state.set(facts::lockState, facts::bagUnlocked));
    return state.set(facts::uiLocked, {});
}

Result<Descriptor> DeviceLock::holdUnlocked() const {
    const Descriptor turn = TRY(takeTurn());
    if (Facts(device_).get(facts::lockState) != facts::bagUnlocked)
        return posixError(posix::notPermitted, "the key bag is not unlocked");
    return lockHoldsFile(LOCK_SH);
}

Result<void> DeviceLock::finishDeferredLock() const {
    const Descriptor turn = TRY(takeTurn());
    return Facts(device_).get(facts::lockDeferred) ? lockBagUnlessHeld() : Result<void>();
}

// By the folder itself, since a full disk may have no room for a further file.
Result<Descriptor> DeviceLock::takeTurn() const {
    TRY(makeFolders(device_.runFolder()));
    Descriptor turn = TRY(openFile(device_.runFolder(), O_RDONLY | O_DIRECTORY));
    if (TEMP_FAILURE_RETRY(flock(turn.get(), LOCK_EX))) return errnoError(errno, "the turn at the key bag");
    return turn;
}

Result<Descriptor> DeviceLock::lockHoldsFile(int operation) const {
    Descriptor holds = TRY(openFile(device_.runFolder() / "key-bag-holds.lock", O_RDWR | O_CREAT));
    if (flock(holds.get(), operation | LOCK_NB)) return errnoError(errno, "the holds of the key bag");
    return holds;
}

Result<void> DeviceLock::lockBagUnlessHeld() const {
    const Facts state(device_);
    const std::int64_t bag = state.get(facts::lockState);
    if (bag == facts::bagLocked || bag == facts::bagDisabled) return {};
    if (bag == facts::bagUnlocked && lockHoldsFile(LOCK_EX).error().is(posix::domain, posix::tryAgain)) {
        (void)state.set(facts::unlockedSinceBoot, true);  // else it reads as locked, whatever holds it
        return state.set(facts::lockDeferred, true);
    }
    TRY(state.set(facts::lockState, facts::bagLocking));
    return state.set(facts::lockState, facts::bagLocked);
}
