#include "Daemon/kinhop/SDActivityController.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/KinhopTransports.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/ManagedFacts.h"

SDActivityController::SDActivityController(std::shared_ptr<SDActivityEncryptionManager> keys)
    : monitor_(SDStatusMonitor::sharedMonitor()),
      keys_(std::move(keys)),
      versionByte_(static_cast<std::uint8_t>(longValueForPreference("BluetoothAdvertiseScanVersionByte", 0))),
      kinvale_(*this, SFMainQueue()),
      activityService_(kinhop::activityTopic) {
    activityService_.addDelegate(*this, SFMainQueue());
    observers_.push_back(Facts().observe(facts::handoverAllowed, SFMainQueue(), [this] { restart(); }));
    observe(kStatusKeyBagFirstUnlock, [this] { restart(); });
    observe(kStatusUILockStatusChanged, [this] {
        if (!monitor_->deviceWasUnlockedOnce()) restart();
    });
}

bool SDActivityController::isAllowed() { return Facts().get(facts::handoverAllowed); }

Error SDActivityController::notAllowedError() {
    return posixError(posix::notPermitted, "Hand-over is disabled in settings on this device");
}

bool SDActivityController::shouldStart() const {
    const char* obstacle = !isAllowed() ? "Kinhop is disabled in settings on this device"
                           : !monitor_->deviceWasUnlockedOnce() && !monitor_->deviceUIUnlocked()
                               ? "Kinhop is disabled until first unlock has occurred"
                           : monitor_->alwaysSendPayload()
                               ? "Real Kinhop is disabled since alwaysSendPayload is enabled"
                           : allPeerBTIdentifiers().empty() ? "Failed to find any valid cloud paired devices"
                                                            : nullptr;
    if (obstacle) kinhop_log.info(obstacle);
    return !obstacle;
}

std::vector<Uuid> SDActivityController::allPeerBTIdentifiers() const {
    std::vector<Uuid> identifiers;
    for (const QDNDevice& device : activityService_.devices())
        if (device.bluetoothUUID && device.supportsKinhop) identifiers.push_back(*device.bluetoothUUID);
    return identifiers;
}

std::optional<QDNDevice> SDActivityController::qdnDeviceFromBTIdentifier(std::string_view identifier) const {
    for (QDNDevice& device : activityService_.devices())
        if (device.bluetoothUUID && device.bluetoothUUID->text() == identifier) return std::move(device);
    return {};
}

std::optional<std::string> SDActivityController::velmarID() const {
    for (const QDNAccount& account : activityService_.accounts())
        if (!account.loginID.empty()) return account.loginID;
    return {};
}

SFPeerDevice SDActivityController::peerWithKeyState(const QDNDevice& device) const {
    SFPeerDevice peer = SDQDNDeviceToPeerDevice(device);
    if (const auto key = keys_->cachedDecryptionKeyForDeviceIdentifier(device.uniqueIDOverride)) {
        peer.validKey = key->isValidKey();
        peer.keyCounter = key->lastUsedCounter;
    }
    return peer;
}

void SDActivityController::devicesChanged(QDNService&, const Devices& devices) {
    kinhop_log.notice("List of Kinhop devices changed %@", kinhop::uniqueIDsOf(devices));
    activityServiceDevicesChanged(devices);
    if (devices.empty()) keys_->deleteAllEncryptionAndDecryptionKeys();
    restart();
}

void SDActivityController::nearbyDevicesChanged(QDNService&, const Devices& nearby) {
    kinhop_log.debug("nearbyDevicesChanged %@", kinhop::uniqueIDsOf(nearby));
    nearbyServiceDevicesChanged(activityService_.devices());
}

void SDActivityController::observe(std::string_view notification, Task handler) {
    observers_.push_back(NotificationCenter::current()->observe(
        notification, [handler = std::move(handler)](const Notification&) { handler(); }));
}

void SDActivityController::logStateOfKinvale(int level) const {
    logPrint(kinhop_log, level, "Did update state to %{public}s", stateName());
    switch (kinvale_.state()) {
        case QDNKinvaleStateUnknown: return kinhop_log.error("kinvaleDidUpdateState: Unknown");
        case QDNKinvaleStateResetting: return kinhop_log.debug("kinvaleDidUpdateState: Resetting");
        case QDNKinvaleStatePoweredOff: return kinhop_log.debug("kinvaleDidUpdateState: Powered off");
        case QDNKinvaleStatePoweredOn: return kinhop_log.debug("kinvaleDidUpdateState: Powered on");
    }
}

std::string_view SDActivityController::stateName() const {
    constexpr std::string_view names[] = {"Unknown", "Resetting", "PoweredOff", "PoweredOn"};
    return kinvale_.state() < std::ssize(names) ? names[kinvale_.state()] : "UnexpectedState";
}

std::string_view SDActivityController::typeName(QDNKinvaleType type) {
    constexpr std::string_view names[] = {"Activity", "TetheringTargetPresence", "TetheringSourcePresence", "Invalid"};
    return type < std::ssize(names) ? names[type] : "UnexpectedType";
}
