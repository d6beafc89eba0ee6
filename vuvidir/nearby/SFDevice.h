#pragma once

#include "vuvidir/nearby/SFBLEDevice.h"

struct SFBatteryInfo {
    enum Type { typeCase = 1, typeLeft = 2, typeRight = 3, typeSingle = 4 };
    enum State { discharging = 1, charging = 2 };

    Type batteryType = typeSingle;
    State batteryState = discharging;
    double batteryLevel = 0;  // 0 to 1

    bool operator==(const SFBatteryInfo&) const = default;
    static void fields(auto& battery, auto field) {
        field("type", battery.batteryType);
        field("state", battery.batteryState);
        field("level", battery.batteryLevel);
    }
};

// What a device may ask of those around it. Other numbers are carried too.
inline constexpr std::uint32_t SFDeviceActionNone = 0, SFDeviceActionTVBSetup = 1, SFDeviceActionWatchSetup = 5,
                               SFDeviceActionTVBPair = 6, SFDeviceActionWiFiPassword = 8, SFDeviceActionQuolmSetup = 9,
                               SFDeviceActionRepair = 10, SFDeviceActionR417Setup = 11, SFDeviceActionVelmarPay = 12,
                               SFDeviceActionQRASetup = 13, SFDeviceActionDDPing = 17,
                               SFDeviceActionRemoteAutoFill = 19;

// A device or an accessory at one moment: what it advertises, and what this device knows of it. A text that is not
// known is empty. One that is made by hand, to name a session's peer, needs only its identifier.
struct SFDevice {
    static constexpr std::uint32_t pairStateNone = 10, pairStatePaired = 20;

    Uuid identifier;  // the Bluetooth identifier
    SFBLEDevice bleDevice;
    std::string name, model;
    std::uint32_t deviceClassCode = 0, deviceModelCode = 0;
    std::uint32_t osVersion = 0;  // the major number
    std::uint32_t deviceActionType = SFDeviceActionNone;
    bool needsSetup = false, needsKeyboardOnly = false;
    std::uint64_t problemFlags = 0;
    std::string requestSSID;
    std::vector<SFBatteryInfo> batteryInfo;
    std::uint32_t activityLevel = 0;

    bool paired = false;
    std::uint32_t systemPairState = pairStateNone;
    std::string qdnIdentifier;
    std::string contactIdentifier;  // a hint from three bytes of a hash, never a proof

    // Takes identifier, pairing and all that is advertised from the sighting.
    void updateWithBLEDevice(const SFBLEDevice& sighting);
    void setPaired(bool isPaired);                      // with the state, and in `bleDevice`
    bool hasAttributesOf(const SFDevice& other) const;  // all is equal but `bleDevice`
    std::string description() const;

    static void fields(auto& device, auto field) {
        field("identifier", device.identifier);
        field("bleDevice", device.bleDevice);
        field("name", device.name);
        field("model", device.model);
        field("classCode", device.deviceClassCode);
        field("modelCode", device.deviceModelCode);
        field("osVersion", device.osVersion);
        field("actionType", device.deviceActionType);
        field("needsSetup", device.needsSetup);
        field("needsKeyboardOnly", device.needsKeyboardOnly);
        field("problemFlags", device.problemFlags);
        field("requestSSID", device.requestSSID);
        field("batteryInfo", device.batteryInfo);
        field("activityLevel", device.activityLevel);
        field("paired", device.paired);
        field("systemPairState", device.systemPairState);
        field("qdnIdentifier", device.qdnIdentifier);
        field("contactIdentifier", device.contactIdentifier);
    }
};
