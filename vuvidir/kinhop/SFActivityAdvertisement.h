#pragma once

#include "platform/values/Value.h"

inline constexpr std::size_t SFActivityAdvertisementPayloadSize = 9;

// The options of an activity. An app sets the booleans copy-paste and paired-device-only; a scanner gets all.
inline constexpr std::string_view SFActivityAdvertiserOptionVersionKey = "SFActivityAdvertiserOptionVersionKey";
inline constexpr std::string_view SFActivityAdvertiserOptionMinorVersionKey =
    "SFActivityAdvertiserOptionMinorVersionKey";
inline constexpr std::string_view SFActivityAdvertiserOptionFlagCopyPasteKey =
    "SFActivityAdvertiserOptionFlagCopyPasteKey";
inline constexpr std::string_view SFActivityOptionPairedDeviceOnlyKey = "PairedDeviceOnly";
inline constexpr std::string_view SFActivityOptionHighPriorityKey = "HighPriority";

// True, or a number other than 0.
bool SFActivityOptionIsSet(const std::optional<Dictionary>& options, std::string_view key);

enum SFActivityScanType : std::uint64_t { SFActivityScanTypeKinhop = 1, SFActivityScanTypeCopyPaste = 2 };
std::string SFActivityScanTypesToString(std::uint64_t types);

std::string SFAdvertismentDescriptionFromPayloadData(const std::optional<Bytes>& payload);

// One of the user's other devices.
struct SFPeerDevice {
    std::string uniqueID, name, modelIdentifier, productName, productVersion, productBuildVersion, enclosureColor;
    bool defaultPairedDevice = false;
    bool validKey = false;  // these two only where the device's key is at hand
    std::uint16_t keyCounter = 0;

    static void fields(auto& device, auto field) {
        field("uniqueID", device.uniqueID);
        field("name", device.name);
        field("modelIdentifier", device.modelIdentifier);
        field("productName", device.productName);
        field("productVersion", device.productVersion);
        field("productBuildVersion", device.productBuildVersion);
        field("enclosureColor", device.enclosureColor);
        field("defaultPairedDevice", device.defaultPairedDevice);
        field("validKey", device.validKey);
        field("keyCounter", device.keyCounter);
    }
};

// What a device says of the activity that it has open. Without a payload it has none.
struct SFActivityAdvertisement {
    std::uint8_t advertisementVersion = 0;
    std::optional<Bytes> advertisementPayload;
    std::optional<Dictionary> options;
    SFPeerDevice device;

    std::string description() const;

    static void fields(auto& advertisement, auto field) {
        field("advertisementVersion", advertisement.advertisementVersion);
        field("advertisementPayload", advertisement.advertisementPayload);
        field("options", advertisement.options);
        field("device", advertisement.device);
    }
};
