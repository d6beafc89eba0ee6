#include "vuvidir/nearby/SFDevice.h"

#include <tuple>

#include "platform/log/Log.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

std::vector<SFBatteryInfo> batteriesIn(const Dictionary& advertised) {
    constexpr std::pair<std::string_view, SFBatteryInfo::Type> places[] = {
        {adField::batteryCase, SFBatteryInfo::typeCase},
        {adField::batteryLeft, SFBatteryInfo::typeLeft},
        {adField::batteryRight, SFBatteryInfo::typeRight},
        {adField::battery, SFBatteryInfo::typeSingle},
    };
    std::vector<SFBatteryInfo> batteries;
    for (const auto& [key, type] : places)
        if (const auto value = advertised.at(key).to<std::uint64_t>())
            batteries.push_back({type,
                                 *value & adField::charging ? SFBatteryInfo::charging : SFBatteryInfo::discharging,
                                 static_cast<double>(*value & ~adField::charging) / 100});
    return batteries;
}

}  // namespace

void SFDevice::updateWithBLEDevice(const SFBLEDevice& sighting) {
    bleDevice = sighting;
    identifier = sighting.identifier;
    setPaired(sighting.paired);

    const Dictionary& advertised = bleDevice.advertisementFields;
    name = advertised.get(adField::name, "");
    model = advertised.get(adField::model, "");
    deviceClassCode = advertised.get(adField::classCode, 0u);
    deviceModelCode = advertised.get(adField::modelCode, 0u);
    osVersion = advertised.get(adField::osVersion, 0u);
    deviceActionType = advertised.get(adField::actionType, 0u);
    needsSetup = advertised.get(adField::needsSetup, false);
    needsKeyboardOnly = advertised.get(adField::needsKeyboard, false);
    problemFlags = advertised.get(adField::problemFlags, std::uint64_t{0});
    requestSSID = advertised.get(adField::requestSSID, "");
    batteryInfo = batteriesIn(advertised);
    activityLevel = advertised.get(adField::activity, 0u);
}

void SFDevice::setPaired(bool isPaired) {
    paired = bleDevice.paired = isPaired;
    systemPairState = isPaired ? pairStatePaired : pairStateNone;
}

bool SFDevice::hasAttributesOf(const SFDevice& other) const {
    const auto attributes = [](const SFDevice& each) {
        return std::tie(each.identifier, each.name, each.model, each.deviceClassCode, each.deviceModelCode,
                        each.osVersion, each.deviceActionType, each.needsSetup, each.needsKeyboardOnly,
                        each.problemFlags, each.requestSSID, each.batteryInfo, each.activityLevel, each.paired,
                        each.systemPairState, each.qdnIdentifier, each.contactIdentifier);
    };
    return attributes(*this) == attributes(other);
}

std::string SFDevice::description() const {
    return formatText("SFDevice %s '%s' (%s), action %d, RSSI %d%s%s", identifier, name, model, deviceActionType,
                      bleDevice.rssi, needsSetup ? ", needs setup" : "", paired ? ", paired" : "");
}
