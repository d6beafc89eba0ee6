#include "tools/device/LockCommands.h"

#include "platform/keystore/DeviceLock.h"
#include "tools/cli/SecretInput.h"

Result<void> lockCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return DeviceLock().lock();
}

Result<void> unlockCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const DeviceLock lock;
    if (!TRY(lock.hasPasscode())) return lock.unlock({});
    return lock.unlock(TRY(readSecretLine("Passcode: ")));
}
