#include "tools/device/PasscodeCommand.h"

#include "platform/keystore/SoftServices.h"
#include "platform/queues/Device.h"
#include "tools/cli/SecretInput.h"

Result<void> passcodeCommand(const Path&, Arguments arguments) {
    if (!arguments.empty()) return cli::misuse();
    const auto passcode = readSecretLine("Passcode: ");
    if (!passcode) return cli::misuse();
    return setDevicePasscode(Device::current(), asText(*passcode));
}
