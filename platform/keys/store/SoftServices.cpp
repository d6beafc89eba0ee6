#include "platform/keys/store/SoftServices.h"

#include "platform/keys/store/SoftCredentialManager.h"
#include "platform/keys/store/SoftKeyStore.h"

void registerSoftKeyServices() {
    Program& program = Program::current();
    const auto registry = drivex::Registry::current();
    registry->add(drivex::resourcePath(vkx::serviceName), vkx::serviceName,
                  std::make_shared<vkx::SoftKeyStore>(program));
    registry->add(drivex::resourcePath(vcm::serviceName), vcm::serviceName,
                  std::make_shared<SoftCredentialManager>(program.device));
}

Result<void> setDevicePasscode(Device& device, std::string_view passcode) {
    return vkx::KeyBag::ofDevice(device)->setPasscode(asBytes(passcode));
}
