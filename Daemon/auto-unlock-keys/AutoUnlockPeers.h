#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "platform/qdn/QDNService.h"
#include "vuvidir/SFAutoUnlockDevice.h"

// The user's devices, as device messaging lists them for auto-unlock. For any queue of the daemon; nothing here waits.
class AutoUnlockPeers {
public:
    static constexpr std::string_view unlockTopic = "com.velmar.private.ferrix.kinvale.unlock";
    static constexpr std::string_view activityTopic = "com.velmar.private.ferrix.kinvale.activity";

    AutoUnlockPeers() { updateBluetoothIDCache(); }

    std::vector<QDNDevice> qdnDevices() const { return qdnService_.devices(); }
    std::vector<std::string> qdnDevicesIDs() const;
    std::vector<std::string> qdnVantorDeviceIDs() const;
    std::optional<QDNDevice> qdnDeviceForUniqueID(std::string_view deviceID) const;
    std::optional<std::string> deviceNameForDeviceID(std::string_view deviceID) const;
    std::optional<std::string> modelIdentifierForDeviceID(std::string_view deviceID) const;
    SFAutoUnlockDeviceType deviceTypeForDeviceID(std::string_view deviceID) const;  // an unknown one: computer
    static SFAutoUnlockDeviceType deviceTypeForDevice(const QDNDevice& device);

    // The paired one
    std::optional<QDNDevice> activeDevice() const;
    std::optional<std::string> pairedDeviceID() const;
    bool deviceNearby() const;

    // By Bluetooth identifier, which only devices have that are paired over the cloud. Several may have the same.
    std::optional<QDNDevice> qdnDeviceForBluetoothID(const Uuid& bluetoothID) const;
    std::vector<std::string> qdnDeviceIDsForBluetoothID(const Uuid& bluetoothID) const;
    std::vector<std::string> cachedQDNDeviceIDsForBluetoothID(const Uuid& bluetoothID) const;
    std::optional<Uuid> bluetoothIDForQDNID(std::string_view deviceID) const;
    std::vector<Uuid> bluetoothDeviceIdentifiers() const;
    void logBluetoothIDCache() const;

    bool activityServiceHasWatch() const;
    bool localDeviceQDNRegistered() const;

    std::string state() const;
    void logDevices() const;

protected:
    ~AutoUnlockPeers() = default;

    void updateBluetoothIDCache();
    static std::string descriptionOf(const std::vector<QDNDevice>& devices);

    QDNService qdnService_{unlockTopic};

private:
    using DeviceTest = std::function<bool(const QDNDevice&)>;
    std::optional<QDNDevice> firstDevice(const DeviceTest& matches) const;
    std::vector<std::string> deviceIDsOf(const DeviceTest& matches) const;

    QDNService activityService_{activityTopic};

    mutable std::mutex mutex_;
    std::map<Uuid, std::vector<std::string>> cachedBluetoothIDToUniqueIDs_;
};
