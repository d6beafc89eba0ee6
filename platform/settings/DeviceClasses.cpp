#include "platform/settings/DeviceClasses.h"

#include <algorithm>

#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/values/Text.h"

namespace {

struct DeviceClass {
    std::string_view name;
    FactValues facts;
};

std::vector<DeviceClass> deviceClasses() {
    using namespace facts;
    const Array ranging{58};
    // clang-format off
    return {
        {"phone", {{&modelCode, "Pellix30,1"}, {&modelName, "Pellix"}, {&wifiCapabilities, ranging}}},
        {"computer", {{&modelCode, "Vantor30,1"}, {&modelName, "Vantor"}, {&wifiCapabilities, ranging},
                      {&supportsTethering, false}}},
        {"watch", {{&modelCode, "Watch30,1"}, {&modelName, "Watch"}, {&wifiCapabilities, ranging},
                   {&keychainViewsOff, Array{kinvaleUnlockView, autoUnlockView}}, {&supportsTethering, false}}},
        {"tablet", {{&modelCode, "Tabrin30,1"}, {&modelName, "Tabrin"}, {&modelFamily, 3}}},
        {"tv-box", {{&modelCode, "Telvane30,1"}, {&modelName, "Telvane"}, {&supportsTethering, false}}},
        {"audio-accessory", {{&modelCode, "Sonvale1,1"}, {&modelName, "Sonvale"}, {&supportsTethering, false}}},
    };
    // clang-format on
}

std::string drawAddress(Random& random) {
    std::vector<std::string> bytes(6);
    for (std::string& byte : bytes) byte = upperAscii(toHex(random.bytes(1)));
    return join(bytes, ":");
}

}  // namespace

Result<void> applyDeviceClass(const Device& device, std::string_view name) {
    const auto classes = deviceClasses();
    const auto row = std::ranges::find(classes, name, &DeviceClass::name);
    if (row == classes.end()) return posixError(posix::invalidArgument, "there is no class " + std::string(name));
    if (name == "tablet") TRY(Defaults(firstRunSetupDomain, device).set("SetupDone", true));
    if (name == "tv-box") TRY(Defaults(sharingPreferencesDomain, device).set("riServerEnabled", true));
    if (name == "watch") TRY(Facts(device).set(facts::wrist, "on"));
    FactValues facts = row->facts;
    facts.emplace_back(&facts::deviceClass, name);
    return Facts(device).change(facts);
}

Result<void> drawDeviceIdentifiers(Device& device) {
    const FactInfo* const drawn[] = {&facts::deviceID, &facts::bluetoothID, &facts::bluetoothAddress};
    const auto isKnown = [&](const FactInfo* fact) { return Facts(device).value(*fact) != Value(""); };
    if (std::ranges::all_of(drawn, isKnown)) return {};

    // Under the file's lock, so that neither a rival nor a failed read makes the device another one.
    return Facts(device).file(FactInfo::Lasts::always).update([&](Dictionary& stored) {
        for (const FactInfo* fact : drawn)
            if (stored.get(fact->name, "").empty())
                stored[fact->name] =
                    fact == &facts::bluetoothAddress ? drawAddress(device.random) : device.random.uuid().text();
    });
}
