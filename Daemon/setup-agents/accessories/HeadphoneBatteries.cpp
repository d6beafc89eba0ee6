#include "Daemon/setup-agents/accessories/HeadphoneBatteries.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "Daemon/setup-agents/accessories/ProximityPreferences.h"
#include "platform/bluetooth/Address.h"
#include "platform/log/TracePoint.h"
#include "platform/plugins/Resources.h"
#include "platform/values/Json.h"
#include "vuvidir/DiscoveryRequests.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/Localized.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr std::uint32_t caseContainerTraceCode = 0x01D8;

// The same for both buds, also when they tell no address.
std::string groupOf(const SFDevice& device) {
    const SFBLEDevice& sighting = device.bleDevice;
    if (const auto address =
            formattedBluetoothAddress(sighting.advertisementFields.get(adField::publicAddress, Bytes())))
        return *address;
    return std::min(device.identifier, sighting.counterpartIdentifier().value_or(device.identifier)).text();
}

// A single battery, or else left, right and case.
std::vector<SFBatteryInfo> batteriesToPublish(const SFDevice& device) {
    using enum SFBatteryInfo::Type;
    std::vector<SFBatteryInfo> batteries;
    for (const SFBatteryInfo::Type type : {typeSingle, typeLeft, typeRight, typeCase}) {
        const auto found = std::ranges::find(device.batteryInfo, type, &SFBatteryInfo::batteryType);
        if (found == device.batteryInfo.end()) continue;
        batteries.push_back(*found);
        if (type == typeSingle) break;
    }
    return batteries;
}

std::string nameOfCase(std::uint32_t productID) {
    const std::string usual = SFLocalizedStringForKey("BUDLET_CASE_NAME");
    if (productID != headphones::sportEarbuds) return usual;
    const Path table = resourcesFolder() / formatText("bundles/com.velmar.Vuvidir/Localizable-PID_%d.json", productID);
    const Dictionary texts = json::readDictionary(asText(readFile(table).valueOr({}))).valueOr({});
    return texts.get(formatText("PRODUCT_CASE_NAME_PID_%d", productID), usual);
}

SFPowerSourceLEDInfo lightOfCase(const Dictionary& advertised) {
    constexpr int colourMax = 4;
    const int state = advertised.get("csLS", 0), colour = advertised.get("csLC", 0);
    if (colour == 0) return {};
    return {.state = state <= 1 ? state + 1 : 0, .color = colour <= colourMax ? colour : 0};
}

void describeCase(SFPowerSource& source, const Dictionary& advertised) {
    source.accessoryCategory = "Audio Battery Case";
    source.name = nameOfCase(source.productID);
    source.partID = "Case";
    source.LEDs.emplace();
    if (advertised.get("csVs", 0) != 1) return;
    source.adapterSourceID = advertised.get("matID", std::uint16_t{0});
    source.LEDs->push_back(lightOfCase(advertised));
}

void describeBattery(SFPowerSource& source, const SFDevice& device, const SFBatteryInfo& battery) {
    using enum SFPowerSource::PowerState;
    const Dictionary& advertised = device.bleDevice.advertisementFields;
    source.type = kSFPowerSourceTypeAccessory;
    source.transportType = kSFPowerSourceTransportBluetooth;
    source.accessoryID = source.groupID = groupOf(device);
    source.productID = advertised.get("pid", std::uint16_t{0});
    source.vendorID = headphones::vendorID;

    source.charging = battery.batteryState == SFBatteryInfo::charging;
    source.chargeLevel = battery.batteryLevel;
    source.maxCapacity = 100;
    source.lowWarnLevel = 10;
    source.state = source.charging ? kSFPowerSourceStateAC : kSFPowerSourceStateBattery;
    source.powerState = std::abs(battery.batteryLevel - 1) < FLT_EPSILON ? charged
                        : source.charging                                ? charging
                                                                         : discharging;
    if (battery.batteryType == SFBatteryInfo::typeCase) return describeCase(source, advertised);

    source.accessoryCategory = "Headphone";
    source.name = device.name;
    const bool isLeft = battery.batteryType == SFBatteryInfo::typeLeft;
    if (battery.batteryType == SFBatteryInfo::typeSingle) {
        source.partID = "Single";
    } else if (source.partID.empty()) {
        source.partID = isLeft ? "Left" : "Right";
        source.partName = device.name + (isLeft ? " 🅛" : " 🅡");
    }
}

}  // namespace

void HeadphoneBatteries::update(const SFDevice& device, std::uint32_t changes) {
    if (!device.paired) return;
    bool publishes = changes & (SFDeviceChangeData | SFDeviceChangeAttributes);
    const std::string group = groupOf(device);
    for (const SFBatteryInfo& battery : batteriesToPublish(device)) {
        const auto [entry, isNew] =
            powerSourceContainers_.try_emplace({group, battery.batteryType}, SFPowerSource(), queue_);
        SDBLEPowerSourceContainer& container = entry->second;
        if (isNew) {
            container.setInvalidationHandler([this, key = entry->first] { powerSourceContainers_.erase(key); });
            if (battery.batteryType == SFBatteryInfo::typeCase) tracePoint(caseContainerTraceCode);
            publishes = true;
        }
        if (!publishes && container.isPublished()) {
            container.trigger();
            continue;
        }
        describeBattery(container.powerSource, device, battery);
        proximityLog.warning("Publishing powersource: %@ for device: %@", container.powerSource, device);
        container.publish();
    }
}

void HeadphoneBatteries::withdrawAll() {
    powerSourceContainers_.clear();
    proximityLog.warning("Power source containers invalidated");
}

std::string HeadphoneBatteries::state() const {
    std::string text = formatText("PowerSources: %d\n", powerSourceContainers_.size());
    for (const auto& [key, container] : powerSourceContainers_) text += formatText("    %@\n", container);
    return text;
}
