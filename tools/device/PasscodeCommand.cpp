#include "tools/device/PasscodeCommand.h"

#include "platform/keystore/SoftServices.h"
#include "platform/queues/Device.h"
#include "tools/cli/SecretInput.h"

Result<void> passcodeCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const auto passcode = readSecretLine("Passcode: ");
    if (!passcode) return cli::misuse();
    return setDevicePasscode(Device::current(), asText(*passcode));
}
