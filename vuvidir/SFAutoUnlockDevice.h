#pragma once

#include "platform/values/Value.h"

enum class SFAutoUnlockDeviceType : std::int64_t { watch = 1, phone = 2, tablet = 3, computer = 4 };

SFAutoUnlockDeviceType SFAutoUnlockDeviceTypeForModel(std::string_view modelIdentifier);

// One of the user's devices, as auto-unlock and its clients see it. A value; an empty text stands for none.
struct SFAutoUnlockDevice {
    std::string uniqueID;
    std::optional<Uuid> bluetoothID;
    std::optional<Uuid> proxyBluetoothID;  // of the phone that can relay for it

    std::string name, modelIdentifier, modelName, enclosureColor;
    std::string modelDescription;  // tells it from a device of the same name
    std::string productName, productVersion, productBuildVersion;
    std::int64_t majorOSVersion = 0;

    bool defaultPairedDevice = false;
    bool bluetoothCloudPaired = false;
    bool keyExists = false;  // we hold its long-term key
    bool unlockEnabled = false;
    bool placeholder = false;

    bool supportsAlwaysDirect = false;
    bool supportsAuthPrompts = false;
    bool supportsEncryption = false;
    bool supportsAdvertisingUnlocked = false;
    bool supportsConnectionCache = false;

    // Of the attempt that it is reported with.
    Dictionary results;
    Bytes hintToken;

    SFAutoUnlockDeviceType type() const { return SFAutoUnlockDeviceTypeForModel(modelIdentifier); }
    std::string description() const;
    bool operator==(const SFAutoUnlockDevice&) const = default;

    static void fields(auto& device, auto field) {
        field("uniqueID", device.uniqueID);
        field("bluetoothID", device.bluetoothID);
        field("proxyBluetoothID", device.proxyBluetoothID);
        field("name", device.name);
        field("modelIdentifier", device.modelIdentifier);
        field("modelName", device.modelName);
        field("enclosureColor", device.enclosureColor);
        field("modelDescription", device.modelDescription);
        field("productName", device.productName);
        field("productVersion", device.productVersion);
        field("productBuildVersion", device.productBuildVersion);
        field("majorOSVersion", device.majorOSVersion);
        field("defaultPairedDevice", device.defaultPairedDevice);
        field("bluetoothCloudPaired", device.bluetoothCloudPaired);
        field("keyExists", device.keyExists);
        field("unlockEnabled", device.unlockEnabled);
        field("placeholder", device.placeholder);
        field("supportsAlwaysDirect", device.supportsAlwaysDirect);
        field("supportsAuthPrompts", device.supportsAuthPrompts);
        field("supportsEncryption", device.supportsEncryption);
        field("supportsAdvertisingUnlocked", device.supportsAdvertisingUnlocked);
        field("supportsConnectionCache", device.supportsConnectionCache);
        field("results", device.results);
        field("hintToken", device.hintToken);
    }
};
