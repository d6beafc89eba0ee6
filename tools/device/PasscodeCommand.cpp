#include "tools/device/PasscodeCommand.h"

#include "platform/keystore/SoftServices.h"
#include "platform/queues/Device.h"
#include "tools/cli/SecretInput.h"

Result<void> passcodeCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return setDevicePasscode(Device::current(),
                             asText(TRY(readSecretLine("New passcode, or an empty line for none: "))));
}
