#include "tools/device/PasscodeCommand.h"

#include "platform/keys/store/SecretInput.h"
#include "platform/keys/store/SoftServices.h"
#include "platform/queues/Device.h"

Result<void> passcodeCommand(const Path&, Arguments arguments) {
    if (!arguments.empty()) return usageError();
    const auto passcode = readSecretLine("Passcode: ");
    if (!passcode) return usageError();
    return setDevicePasscode(Device::current(), asText(*passcode));
}
