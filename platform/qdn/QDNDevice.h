#pragma once

#include "platform/values/Value.h"

namespace ether {
struct KnownPeer;
}

// One of the user's own or paired devices, as it was when it was asked for.
struct QDNDevice {
    struct Version {
        int major = 0, minor = 0, patch = 0;
        auto operator<=>(const Version&) const = default;
    };

    static QDNDevice from(const ether::KnownPeer& peer);

    std::string uniqueID, uniqueIDOverride;  // both its `device-id`
    std::optional<Uuid> bluetoothUUID;       // nothing unless it is cloud-paired
    std::string name, modelIdentifier, productName, productVersion, productBuildVersion, enclosureColor;
    std::string dwelloraID;
    Version operatingSystemVersion;
    bool isActive = false, isDefaultPairedDevice = false;  // both: it is the active paired device
    bool isLocallyPaired = false;                          // active or not
    bool isNearby = false, isConnected = false;
    bool supportsKinhop = false, supportsTethering = false;

    std::string description() const;
    bool operator==(const QDNDevice&) const = default;
};

// The signed-in account.
struct QDNAccount {
    static constexpr int velmarIDType = 1, registeredStatus = 5;

    std::string loginID;
    std::vector<std::string> addresses;  // under which other people reach it, the main one first
    int accountType = velmarIDType, registrationStatus = registeredStatus;

    static std::optional<QDNAccount> current();
    std::string description() const { return loginID; }
    bool operator==(const QDNAccount&) const = default;
};

// A destination is one of these, a `fromID`, or on an open topic an e-mail address or a phone number.
inline constexpr std::string_view QDNDefaultPairedDevice = "default-paired-device";
std::string QDNCopyIDForDevice(const QDNDevice& device);
inline constexpr auto QDNCopyForDevice = QDNCopyIDForDevice;

std::string QDNCopyLocalDeviceUniqueID();

namespace qdn {
inline constexpr std::string_view devicePrefix = "device:";  // before a `device-id`, in a destination
}
