#include "platform/keystore/SoftServices.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftCredentialManager.h"
#include "platform/keystore/SoftKeyStore.h"

void registerSoftKeyServices() {
    Program& program = Program::current();
    const auto registry = drivex::Registry::current();
    registry->add(drivex::resourcePath(vkx::serviceName), vkx::serviceName,
                  std::make_shared<vkx::SoftKeyStore>(program));
    registry->add(drivex::resourcePath(vcm::serviceName), vcm::serviceName,
                  std::make_shared<SoftCredentialManager>(program.device));
}

Result<void> setDevicePasscode(Device& device, std::string_view passcode, std::uint32_t rounds) {
    return DeviceLock(device).setPasscode(asBytes(passcode), rounds);
}
