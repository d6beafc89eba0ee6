#pragma once

#include "platform/values/RecordFields.h"

class Device;

inline constexpr std::string_view kSFPowerSourceTypeInternalBattery = "InternalBattery";
inline constexpr std::string_view kSFPowerSourceTypeAccessory = "Accessory Source";
inline constexpr std::string_view kSFPowerSourceStateAC = "AC Power", kSFPowerSourceStateBattery = "Battery Power";
inline constexpr std::string_view kSFPowerSourceTransportBluetooth = "Bluetooth";

struct SFPowerSourceLEDInfo {
    int state = 0, color = 0;

    bool operator==(const SFPowerSourceLEDInfo&) const = default;
    static void fields(auto& led, auto field) {
        field("state", led.state);
        field("color", led.color);
    }
};

// A battery, the device's own or an accessory's, as a value. PowerSourcePublisher shows one to the device's programs.
struct SFPowerSource {
    enum class PowerState { unknown, discharging, charging, charged };

    std::string sourceID;  // given when it is published; the same in all reports about it

    // What it is. An empty text, an identifier of 0 and no list of LEDs count as not set.
    std::string type, transportType, name;
    std::string accessoryCategory, accessoryID, groupID;
    std::string partID, partName;  // of one of several batteries of an accessory
    std::uint32_t productID = 0, vendorID = 0;
    std::optional<std::vector<SFPowerSourceLEDInfo>> LEDs;

    // How it is.
    bool present = false, charging = false;
    double chargeLevel = 0;  // from 0 to 1
    double maxCapacity = 0, lowWarnLevel = 0;
    std::string state;
    PowerState powerState = PowerState::unknown;
    std::int64_t temperature = 0;
    std::int64_t adapterFamilyCode = 0, adapterSourceID = 0;
    bool adapterSharedSource = false;

    // Both buds and their case share the accessory identifier.
    bool matches(const SFPowerSource& other) const {
        return accessoryID == other.accessoryID && partID == other.partID;
    }
    void merge(const SFPowerSource& newer);  // keeps only what that one has not set

    std::string description() const;
    std::string detailedDescription() const;

    bool operator==(const SFPowerSource&) const = default;
    static void fields(auto& source, auto field) {
        field("sourceID", source.sourceID);
        field("type", source.type);
        field("transportType", source.transportType);
        field("name", source.name);
        field("accessoryCategory", source.accessoryCategory);
        field("accessoryID", source.accessoryID);
        field("groupID", source.groupID);
        field("partID", source.partID);
        field("partName", source.partName);
        field("productID", source.productID);
        field("vendorID", source.vendorID);
        field("LEDs", source.LEDs);
        field("present", source.present);
        field("charging", source.charging);
        field("chargeLevel", source.chargeLevel);
        field("maxCapacity", source.maxCapacity);
        field("lowWarnLevel", source.lowWarnLevel);
        field("state", source.state);
        field("powerState", source.powerState);
        field("temperature", source.temperature);
        field("adapterFamilyCode", source.adapterFamilyCode);
        field("adapterSourceID", source.adapterSourceID);
        field("adapterSharedSource", source.adapterSharedSource);
    }
};

// Under this key of the dynamic store wardend lists the published sources, the oldest first.
inline constexpr std::string_view publishedPowerSourcesKey = "com.velmar.powersources";

SFPowerSource internalBattery(const Device& device);               // from the facts
std::vector<SFPowerSource> allPowerSources(const Device& device);  // that one, then the published ones
