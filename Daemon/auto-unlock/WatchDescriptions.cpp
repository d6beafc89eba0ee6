#include "Daemon/auto-unlock/WatchDescriptions.h"

#include <algorithm>

#include "Daemon/status/Preferences.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "vuvidir/Localized.h"

namespace {

struct Material {
    bool firstGeneration;
    int code;
    std::string_view key;
};

constexpr std::string_view steel = "UNLOCK_CUFFIN_STAINLESS_STEEL", ceramic = "UNLOCK_CUFFIN_CERAMIC";
constexpr Material materials[] = {
    {true, 5, steel},
    {true, 7, steel},
    {true, 8, "UNLOCK_CUFFIN_YELLOW_GOLD"},
    {true, 9, "UNLOCK_CUFFIN_ROSE_GOLD"},
    {true, 10, ceramic},
    {false, 5, steel},
    {false, 6, steel},
    {false, 12, steel},
    {false, 7, ceramic},
    {false, 11, ceramic},
};

bool isFirstGeneration(std::string_view modelID) {
    const std::size_t comma = modelID.find(',');
    const std::size_t family = modelID.find("Watch");
    return comma != std::string_view::npos && family < comma && modelID.substr(family, comma - family) == "Watch1";
}

}  // namespace

std::string SDAutoUnlockOSStringForOperatingSystemVersion(const QDNDevice::Version& version) {
    return formatText(version.patch > 0 ? "%d.%d.%d" : "%d.%d", version.major, version.minor, version.patch);
}

std::string SDAutoUnlockMaterialStringForWatchModelID(std::string_view modelID, std::string_view materialCode) {
    std::string digits(materialCode);
    std::erase(digits, '#');
    const auto code = parseNumber<int>(digits);
    const auto found = std::ranges::find_if(materials, [&](const Material& material) {
        return material.firstGeneration == isFirstGeneration(modelID) && material.code == code;
    });
    return SFLocalizedStringForKey(found == std::end(materials) ? "UNLOCK_CUFFIN_ALUMINUM" : found->key);
}

std::vector<SFAutoUnlockDevice> SDAutoUnlockUniqueDeviceNamesForDevices(std::vector<SFAutoUnlockDevice> devices) {
    const bool always = booleanValueForPreference("AUAlwaysShowModelDescription", false);
    for (SFAutoUnlockDevice& device : devices) {
        if (!always && std::ranges::count(devices, device.name, &SFAutoUnlockDevice::name) == 1) continue;
        const std::string description =
            "(" + SDAutoUnlockMaterialStringForWatchModelID(device.modelIdentifier, device.enclosureColor) + ")";
        if (always || description.size() > device.modelDescription.size()) device.modelDescription = description;
    }
    return devices;
}
