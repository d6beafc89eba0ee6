#include "tests/probe/SetupProbe.h"

#include "vuvidir/SetupRequests.h"

bool setupRequest(SFClient& client, const std::string& name, const std::function<void(const Error&)>& done) {
    SFSetupRequests& setup = client.setup();
    const SFDevice device{.identifier = {{1}}};
    const std::pair<std::string_view, Task> requests[] = {
        {"openSetupURL", [&] { setup.openSetupURL("settings:", done); }},
        {"reenableProxCardType", [&] { setup.reenableProxCardType(SFDeviceActionR417Setup, done); }},
        {"repairDevice", [&] { setup.repairDevice(device, 0, done); }},
        {"setupDevice", [&] { setup.setupDevice(device, {}, done); }},
        {"retriggerProximitySetup", [&] { setup.retriggerProximitySetup(done); }},
        {"showDevicePickerWithInfo", [&] { setup.showDevicePickerWithInfo({}, done); }},
        {"triggerDwelloraDeviceDetectedWithURL", [&] { setup.triggerDwelloraDeviceDetectedWithURL("home:", done); }},
        {"nfcTagReaderUIActivateWithEndpoint", [&] { setup.nfcTagReaderUIActivateWithEndpoint({}, {}, done); }},
        {"retriggerProximityPairing", [&] { client.headphones().retriggerProximityPairing(done); }},
        {"bluetoothUserInteraction", [&] { client.headphones().bluetoothUserInteraction(done); }},
    };
    for (const auto& [method, make] : requests)
        if (method == name) return make(), true;
    return false;
}
