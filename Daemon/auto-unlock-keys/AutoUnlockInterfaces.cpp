#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"

void AutoUnlockPeers::sendPayloadWithErrorHandler(const SDAutoUnlockOutgoingMessage& message,
                                                  std::function<void(const Error&)> failed) {
    sendPayload(message, [failed = std::move(failed)](bool success, const Error& error) {
        if (!success && failed) failed(error);
    });
}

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

std::optional<QDNDevice> AutoUnlockPeers::qdnDeviceForUniqueID(std::string_view deviceID) const {
    return firstDevice([&](const QDNDevice& device) { return device.uniqueIDOverride == deviceID; });
}

std::optional<QDNDevice> AutoUnlockPeers::activeDevice() const { return firstDevice(&QDNDevice::isActive); }

std::optional<std::string> AutoUnlockPeers::pairedDeviceID() const {
    const std::optional<QDNDevice> device = activeDevice();
    return device ? std::optional(device->uniqueIDOverride) : std::nullopt;
}

std::vector<std::string> AutoUnlockPeers::qdnDevicesIDs() const {
    return deviceIDsOf([](const QDNDevice&) { return true; });
}

std::vector<std::string> AutoUnlockPeers::qdnDeviceIDsForBluetoothID(const Uuid& bluetoothID) const {
    return deviceIDsOf([&](const QDNDevice& device) { return device.bluetoothUUID == bluetoothID; });
}
