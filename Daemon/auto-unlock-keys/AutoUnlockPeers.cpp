#include "Daemon/auto-unlock-keys/AutoUnlockPeers.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

std::optional<QDNDevice> AutoUnlockPeers::firstDevice(const DeviceTest& matches) const {
    for (QDNDevice& device : qdnDevices())
        if (matches(device)) return std::move(device);
    return std::nullopt;
}

std::vector<std::string> AutoUnlockPeers::deviceIDsOf(const DeviceTest& matches) const {
    std::vector<std::string> deviceIDs;
    for (const QDNDevice& device : qdnDevices())
        if (matches(device)) deviceIDs.push_back(device.uniqueIDOverride);
    return deviceIDs;
}

std::vector<std::string> AutoUnlockPeers::qdnDevicesIDs() const {
    return deviceIDsOf([](const QDNDevice&) { return true; });
}

std::vector<std::string> AutoUnlockPeers::qdnVantorDeviceIDs() const {
    return deviceIDsOf(
        [](const QDNDevice& device) { return lowerAscii(device.modelIdentifier).find("vantor") != std::string::npos; });
}

std::optional<QDNDevice> AutoUnlockPeers::qdnDeviceForUniqueID(std::string_view deviceID) const {
    return firstDevice([&](const QDNDevice& device) { return device.uniqueIDOverride == deviceID; });
}

std::optional<std::string> AutoUnlockPeers::deviceNameForDeviceID(std::string_view deviceID) const {
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(deviceID);
    return device ? std::optional(device->name) : std::nullopt;
}

std::optional<std::string> AutoUnlockPeers::modelIdentifierForDeviceID(std::string_view deviceID) const {
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(deviceID);
    return device ? std::optional(device->modelIdentifier) : std::nullopt;
}

SFAutoUnlockDeviceType AutoUnlockPeers::deviceTypeForDeviceID(std::string_view deviceID) const {
    return deviceTypeForDevice(qdnDeviceForUniqueID(deviceID).value_or(QDNDevice()));
}

SFAutoUnlockDeviceType AutoUnlockPeers::deviceTypeForDevice(const QDNDevice& device) {
    return SFAutoUnlockDeviceTypeForModel(device.modelIdentifier);
}

std::optional<QDNDevice> AutoUnlockPeers::activeDevice() const { return firstDevice(&QDNDevice::isActive); }

std::optional<std::string> AutoUnlockPeers::pairedDeviceID() const {
    const std::optional<QDNDevice> device = activeDevice();
    return device ? std::optional(device->uniqueIDOverride) : std::nullopt;
}

bool AutoUnlockPeers::deviceNearby() const { return activeDevice().value_or(QDNDevice()).isNearby; }

// Bluetooth identifiers

std::optional<QDNDevice> AutoUnlockPeers::qdnDeviceForBluetoothID(const Uuid& bluetoothID) const {
    return firstDevice([&](const QDNDevice& device) { return device.bluetoothUUID == bluetoothID; });
}

std::vector<std::string> AutoUnlockPeers::qdnDeviceIDsForBluetoothID(const Uuid& bluetoothID) const {
    return deviceIDsOf([&](const QDNDevice& device) { return device.bluetoothUUID == bluetoothID; });
}

std::vector<std::string> AutoUnlockPeers::cachedQDNDeviceIDsForBluetoothID(const Uuid& bluetoothID) const {
    const std::lock_guard lock(mutex_);
    const auto found = cachedBluetoothIDToUniqueIDs_.find(bluetoothID);
    return found == cachedBluetoothIDToUniqueIDs_.end() ? std::vector<std::string>() : found->second;
}

void AutoUnlockPeers::updateBluetoothIDCache() {
    std::map<Uuid, std::vector<std::string>> cache;
    for (const QDNDevice& device : qdnDevices())
        if (device.bluetoothUUID) cache[*device.bluetoothUUID].push_back(device.uniqueIDOverride);
    auto_unlock_log.notice("Updated bluetooth ID cache");
    const std::lock_guard lock(mutex_);
    cachedBluetoothIDToUniqueIDs_ = std::move(cache);
}

void AutoUnlockPeers::logBluetoothIDCache() const {
    Dictionary cache;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [bluetoothID, deviceIDs] : cachedBluetoothIDToUniqueIDs_)
            cache[bluetoothID.text()] = toArray(deviceIDs);
    }
    auto_unlock_log.notice("Bluetooth ID cache %@", cache);
}

std::optional<Uuid> AutoUnlockPeers::bluetoothIDForQDNID(std::string_view deviceID) const {
    return qdnDeviceForUniqueID(deviceID).value_or(QDNDevice()).bluetoothUUID;
}

std::vector<Uuid> AutoUnlockPeers::bluetoothDeviceIdentifiers() const {
    std::vector<Uuid> identifiers;
    for (const QDNDevice& device : qdnDevices())
        if (device.bluetoothUUID && device.supportsKinhop) identifiers.push_back(*device.bluetoothUUID);
    return identifiers;
}

// Beside the topic

bool AutoUnlockPeers::activityServiceHasWatch() const {
    return std::ranges::any_of(activityService_.devices(), [](const QDNDevice& device) {
        return deviceTypeForDevice(device) == SFAutoUnlockDeviceType::watch && device.operatingSystemVersion.major > 2;
    });
}

bool AutoUnlockPeers::localDeviceQDNRegistered() const {
    int status = 0;
    for (const QDNAccount& account : qdnService_.accounts())
        if (account.accountType == QDNAccount::velmarIDType) status = account.registrationStatus;
    auto_unlock_log.notice("QDN registration status: %d", status);
    return status == QDNAccount::registeredStatus;
}

// Diagnostics

std::string AutoUnlockPeers::descriptionOf(const std::vector<QDNDevice>& devices) {
    std::vector<std::string> texts;
    for (const QDNDevice& device : devices) texts.push_back(device.description());
    return SFCompactStringFromCollection(texts);
}

void AutoUnlockPeers::logDevices() const { auto_unlock_log.notice("QDN Devices: %@", descriptionOf(qdnDevices())); }

std::string AutoUnlockPeers::state() const {
    std::string lines;
    for (const QDNDevice& device : qdnDevices())
        lines += formatText("'%@', %@, %@, %@, BT=%@\n", device.name, device.uniqueID, device.modelIdentifier,
                            device.productBuildVersion, device.bluetoothUUID);
    return "SDAutoUnlockTransport\n-------------\n\nUnlock QDN Devices\n-------------\n" +
           (lines.empty() ? "No devices registered\n" : lines);
}
