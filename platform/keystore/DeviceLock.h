#pragma once

#include "platform/queues/Device.h"

// The road by which a device's screen and key bag are locked and unlocked, whoever asks. Cheap to make, and for any
// thread and program.
class DeviceLock {
public:
    explicit DeviceLock(Device& device = Device::current()) : device_(device) {}

    // The screen, then the bag through "locking". A disabled bag stays as it is, and one that is held follows later.
    Result<void> lock() const;
    Result<void> lockAtOnce() const;  // the screen and the bag, whatever holds it

    Result<bool> hasPasscode() const;
    // An empty one removes it, which disables the bag; a disabled bag that gets one is unlocked.
    Result<void> setPasscode(ByteView passcode, std::uint32_t rounds) const;
    // A wrong passcode is "access denied". Of a device without one, the empty one is right.
    Result<void> unlock(ByteView passcode) const;
    // For a caller that has other proof. The bag, then the screen.
    Result<void> unlockUnchecked() const;

    // Keeps the bag unlocked as long as the descriptor is open; "not permitted" unless it is unlocked now. The kernel
    // keeps count, so nothing stays held by a dead process.
    Result<Descriptor> holdUnlocked() const;
    // Due after the end of a hold: locks the bag if a lock was deferred and nothing holds it any more.
    Result<void> finishDeferredLock() const;

private:
    Result<Descriptor> takeTurn() const;
    Result<Descriptor> lockHoldsFile(int operation) const;
    Result<void> lockBagUnlessHeld() const;

    Device& device_;
};
