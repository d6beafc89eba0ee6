#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/status/Preferences.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

bool isBlocked(const std::string& deviceID, std::string_view logFormat) {
    const bool blocked = std::ranges::count(textsIn(copySharingPrefValue("AUDeviceBlackList")), deviceID) > 0;
    if (blocked) auto_unlock_log.notice(logFormat, deviceID);
    return blocked;
}

}  // namespace

// Lists

SDAutoUnlockTransport::Records SDAutoUnlockTransport::autoUnlockEligibleDevicesWithCloudPairing(
    CloudPairing cloudPairing) {
    return transportQueue_->syncValue([&] { return onqueue_autoUnlockEligibleDevices(cloudPairing); });
}

SDAutoUnlockTransport::Records SDAutoUnlockTransport::onqueue_autoUnlockEligibleDevices(CloudPairing cloudPairing) {
    clearAutoUnlockDeviceCache();
    Records eligible;
    for (const QDNDevice& device : qdnDevices()) {
        auto record = autoUnlockDeviceForQDNDevice(device, cloudPairing);
        if (!record || (record->type() != SFAutoUnlockDeviceType::watch && !showOtherDevices())) continue;
        if (!watchVersionEligibleForDevice(device)) continue;
        if (isBlocked(record->uniqueID, "Skipping device in blacklist (device ID: %@)")) continue;
        record->keyExists = ltkExistsFor(device);
        eligible.push_back(*record);

        const std::lock_guard lock(mutex_);
        autoUnlockDeviceCache_[record->uniqueID] = *record;
    }
    if (eligible.empty())
        watches.noteEmptyList(activityServiceHasWatch());
    else
        watches.noteListWithWatch();
    return eligible;
}

SDAutoUnlockTransport::Records SDAutoUnlockTransport::enabledAutoUnlockDevicesUsingCache(Cached cached) {
    return transportQueue_->syncValue([&] { return onqueue_enabledAutoUnlockDevicesUsingCache(cached); });
}

SDAutoUnlockTransport::Records SDAutoUnlockTransport::onqueue_enabledAutoUnlockDevicesUsingCache(Cached cached) {
    Records enabled;
    for (const QDNDevice& device : qdnDevices()) {
        if (deviceTypeForDevice(device) != SFAutoUnlockDeviceType::watch || !ltkExistsFor(device)) continue;
        const auto record = autoUnlockDeviceForQDNDevice(device, CloudPairing::required, cached);
        if (!record || !record->unlockEnabled) continue;
        if (!isBlocked(record->uniqueID, "Skipping enabled device in blacklist (device ID: %@)"))
            enabled.push_back(*record);
    }
    return enabled;
}

SDAutoUnlockTransport::Records SDAutoUnlockTransport::connectionCacheDevices() {
    Records records = enabledAutoUnlockDevices();
    std::erase_if(records, [](const SFAutoUnlockDevice& record) { return !record.supportsConnectionCache; });
    return records;
}

bool SDAutoUnlockTransport::ltkExistsFor(const QDNDevice& device) const {
    const auto manager = keys();
    return manager && manager->ltkExistsForKeyDevice(device.uniqueIDOverride);
}

std::vector<std::string> SDAutoUnlockTransport::devicesWithLTKs() {
    return transportQueue_->syncValue(
        [this] { return deviceIDsOf([this](const QDNDevice& device) { return ltkExistsFor(device); }); });
}

void SDAutoUnlockTransport::refreshAutoUnlockDeviceCache() {
    transportQueue_->sync([this] {
        clearAutoUnlockDeviceCache();
        onqueue_enabledAutoUnlockDevicesUsingCache(Cached::no);
    });
}

std::set<Uuid> SDAutoUnlockTransport::approveBluetoothIDs() {
    std::unique_lock lock(mutex_);
    if (!cachedApproveBluetoothIDs_) {
        lock.unlock();
        updateApproveBluetoothIDs();
        lock.lock();
    }
    return *cachedApproveBluetoothIDs_;
}

void SDAutoUnlockTransport::updateApproveBluetoothIDs() {
    std::set<Uuid> approving;
    const bool changed = transportQueue_->syncValue([&] {
        for (const SFAutoUnlockDevice& record : onqueue_enabledAutoUnlockDevicesUsingCache(Cached::no))
            if (record.supportsAuthPrompts) approving.insert(*record.bluetoothID);
        const std::lock_guard lock(mutex_);
        return std::exchange(cachedApproveBluetoothIDs_, approving) != approving;
    });
    if (!changed) return;
    auto_unlock_log.notice("Updated approve bluetooth IDs: %@", Value(Array(approving.begin(), approving.end())));
    NotificationCenter::current()->post(kSDApproveBluetoothIDsChanged);
}

// Records

std::optional<SFAutoUnlockDevice> SDAutoUnlockTransport::autoUnlockDeviceForDeviceID(std::string_view deviceID) {
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(deviceID);
    return device ? autoUnlockDeviceForQDNDevice(*device) : std::nullopt;
}

std::optional<SFAutoUnlockDevice> SDAutoUnlockTransport::autoUnlockDeviceForBluetoothID(const Uuid& bluetoothID,
                                                                                        Cached cached) {
    const std::optional<QDNDevice> device = qdnDeviceForBluetoothID(bluetoothID);
    return device ? autoUnlockDeviceForQDNDevice(*device, CloudPairing::optional, cached) : std::nullopt;
}

std::optional<SFAutoUnlockDevice> SDAutoUnlockTransport::autoUnlockDeviceForQDNDevice(const QDNDevice& device,
                                                                                      CloudPairing cloudPairing,
                                                                                      Cached cached) {
    if (cloudPairing == CloudPairing::required && !device.bluetoothUUID) {
        auto_unlock_log.error("QDN device not cloud paired %@", device);
        return std::nullopt;
    }

    std::unique_lock lock(mutex_);
    const std::uint64_t clearings = deviceCacheClearings_;
    const auto known = autoUnlockDeviceCache_.find(device.uniqueIDOverride);
    std::optional<SFAutoUnlockDevice> record;
    if (cached == Cached::yes && known != autoUnlockDeviceCache_.end()) record = known->second;
    lock.unlock();
    if (cached == Cached::yes) auto_unlock_log.notice("Using cached device: %@", record);
    if (record) return record;

    record = buildRecord(device);
    lock.lock();
    // After a clearing meanwhile it may tell of keys that have changed.
    if (clearings == deviceCacheClearings_) autoUnlockDeviceCache_[record->uniqueID] = *record;
    return record;
}

SFAutoUnlockDevice SDAutoUnlockTransport::buildRecord(const QDNDevice& device) const {
    const std::string& deviceID = device.uniqueIDOverride;
    const int version = device.operatingSystemVersion.major;
    SFAutoUnlockDevice record;
    record.uniqueID = deviceID;
    record.bluetoothID = device.bluetoothUUID;
    record.bluetoothCloudPaired = device.bluetoothUUID.has_value();
    record.name = nameForDevice(device);
    record.modelIdentifier = device.modelIdentifier;
    record.modelName = modelNameForDevice(device);
    record.enclosureColor = device.enclosureColor;
    record.productName = device.productName;
    record.productVersion = device.productVersion;
    record.productBuildVersion = device.productBuildVersion;
    record.defaultPairedDevice = device.isDefaultPairedDevice;
    record.majorOSVersion = version;
    record.supportsAlwaysDirect = version > 3;
    record.supportsAuthPrompts = version > 3 && booleanValueForPreference("AUAllowOldWatchAuthPrompts", false);
    record.supportsAdvertisingUnlocked = version > 4;
    record.supportsConnectionCache = version > 4 && SDAutoUnlockConnectionCacheEnabled();

    const auto manager = keys();
    if (!manager) return record;
    record.supportsEncryption = version > 3 && manager->sessionKeyExistsForDeviceID(deviceID) &&
                                std::ranges::count(manager->deviceIDsMissingSessionKey(), deviceID) == 0 &&
                                !disableEncryption();
    if (role_ == AutoUnlockRole::lock) {
        record.unlockEnabled = manager->deviceEnabledAsKey(deviceID);
        record.proxyBluetoothID = proxyBluetoothDeviceIDForDeviceID(deviceID);
    }
    return record;
}

SFAutoUnlockDevice SDAutoUnlockTransport::placeholderDevice() {
    SFAutoUnlockDevice record;
    record.uniqueID = "5EAFD122-F291-4D56-B1F9-D856CBBC7E0C";
    record.name = "Placeholder";
    record.modelIdentifier = "Watch0,0";
    record.modelName = "Cuffin";
    record.enclosureColor = "0";
    record.productName = "Wrivos";
    record.productVersion = "0.0";
    record.productBuildVersion = "00X000";
    record.placeholder = true;
    return record;
}

void SDAutoUnlockTransport::clearAutoUnlockDeviceCache() {
    auto_unlock_log.notice("Clearing Auto Unlock device cache");
    const std::lock_guard lock(mutex_);
    autoUnlockDeviceCache_.clear();
    ++deviceCacheClearings_;
}

// Bluetooth identifiers

void SDAutoUnlockTransport::updateBluetoothIDCache() {
    std::map<Uuid, std::vector<std::string>> cache;
    for (const QDNDevice& device : qdnDevices())
        if (device.bluetoothUUID) cache[*device.bluetoothUUID].push_back(device.uniqueIDOverride);
    auto_unlock_log.notice("Updated bluetooth ID cache");
    const std::lock_guard lock(mutex_);
    cachedBluetoothIDToUniqueIDs_ = std::move(cache);
}

std::vector<std::string> SDAutoUnlockTransport::cachedQDNDeviceIDsForBluetoothID(const Uuid& bluetoothID) const {
    const std::lock_guard lock(mutex_);
    const auto found = cachedBluetoothIDToUniqueIDs_.find(bluetoothID);
    return found == cachedBluetoothIDToUniqueIDs_.end() ? std::vector<std::string>() : found->second;
}

void SDAutoUnlockTransport::logBluetoothIDCache() const {
    Dictionary cache;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [bluetoothID, deviceIDs] : cachedBluetoothIDToUniqueIDs_)
            cache[bluetoothID.text()] = toArray(deviceIDs);
    }
    auto_unlock_log.notice("Bluetooth ID cache %@", cache);
}

std::optional<QDNDevice> SDAutoUnlockTransport::qdnDeviceForBluetoothID(const Uuid& bluetoothID) const {
    return firstDevice([&](const QDNDevice& device) { return device.bluetoothUUID == bluetoothID; });
}

std::optional<Uuid> SDAutoUnlockTransport::bluetoothIDForQDNID(std::string_view deviceID) const {
    return qdnDeviceForUniqueID(deviceID).value_or(QDNDevice()).bluetoothUUID;
}

std::vector<Uuid> SDAutoUnlockTransport::bluetoothDeviceIdentifiers() const {
    std::vector<Uuid> identifiers;
    for (const QDNDevice& device : qdnDevices())
        if (device.bluetoothUUID && device.supportsKinhop) identifiers.push_back(*device.bluetoothUUID);
    return identifiers;
}

std::optional<Uuid> SDAutoUnlockTransport::proxyBluetoothDeviceIDForDeviceID(const std::string& watchID) const {
    const auto manager = keys();
    const std::optional<std::string> companionID = manager ? manager->companionIDForWatchID(watchID) : std::nullopt;
    if (!companionID) return std::nullopt;
    const std::optional<Uuid> bluetoothID = bluetoothIDForQDNID(*companionID);
    if (!bluetoothID) auto_unlock_log.error("Proxy device not cloud paired");
    return bluetoothID;
}

// Other questions about the devices

std::vector<std::string> SDAutoUnlockTransport::qdnVantorDeviceIDs() const {
    return deviceIDsOf(
        [](const QDNDevice& device) { return lowerAscii(device.modelIdentifier).find("vantor") != std::string::npos; });
}

std::optional<std::string> SDAutoUnlockTransport::deviceNameForDeviceID(std::string_view deviceID) const {
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(deviceID);
    return device ? std::optional(device->name) : std::nullopt;
}

std::optional<std::string> SDAutoUnlockTransport::modelIdentifierForDeviceID(std::string_view deviceID) const {
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(deviceID);
    return device ? std::optional(device->modelIdentifier) : std::nullopt;
}

SFAutoUnlockDeviceType SDAutoUnlockTransport::deviceTypeForDeviceID(std::string_view deviceID) const {
    return deviceTypeForDevice(qdnDeviceForUniqueID(deviceID).value_or(QDNDevice()));
}

SFAutoUnlockDeviceType SDAutoUnlockTransport::deviceTypeForDevice(const QDNDevice& device) {
    return SFAutoUnlockDeviceTypeForModel(device.modelIdentifier);
}

std::string SDAutoUnlockTransport::modelNameForDevice(const QDNDevice& device) {
    switch (deviceTypeForDevice(device)) {
        case SFAutoUnlockDeviceType::watch: return "Cuffin";
        case SFAutoUnlockDeviceType::phone: return "Pellix";
        case SFAutoUnlockDeviceType::tablet: return "Tabrin";
        default: return "Vantor";
    }
}

std::string SDAutoUnlockTransport::nameForDevice(const QDNDevice& device) {
    return showIDInName() ? formatText("%@ (%@)", device.name, device.uniqueIDOverride) : device.name;
}

bool SDAutoUnlockTransport::watchVersionEligibleForDevice(const QDNDevice& device) {
    auto_unlock_log.notice("Device version: %d", device.operatingSystemVersion.major);
    return device.operatingSystemVersion.major > 2;
}

bool SDAutoUnlockTransport::deviceNearby() const { return activeDevice().value_or(QDNDevice()).isNearby; }

bool SDAutoUnlockTransport::activityServiceHasWatch() const {
    return std::ranges::any_of(activityService_.devices(), [](const QDNDevice& device) {
        return deviceTypeForDevice(device) == SFAutoUnlockDeviceType::watch && device.operatingSystemVersion.major > 2;
    });
}

bool SDAutoUnlockTransport::localDeviceQDNRegistered() const {
    int status = 0;
    for (const QDNAccount& account : qdnService_.accounts())
        if (account.accountType == QDNAccount::velmarIDType) status = account.registrationStatus;
    auto_unlock_log.notice("QDN registration status: %d", status);
    return status == QDNAccount::registeredStatus;
}

bool SDAutoUnlockTransport::showIDInName() { return booleanValueForPreference("AUShowIDInName", false); }
bool SDAutoUnlockTransport::showOtherDevices() { return booleanValueForPreference("AUShowOtherDevices", false); }
bool SDAutoUnlockTransport::disableEncryption() { return booleanValueForPreference("AUDisableEncryption", false); }

// Diagnostics

std::string SDAutoUnlockTransport::descriptionOf(const Devices& devices) {
    std::vector<std::string> texts;
    for (const QDNDevice& device : devices) texts.push_back(device.description());
    return SFCompactStringFromCollection(texts);
}

void SDAutoUnlockTransport::logDevices() const {
    auto_unlock_log.notice("QDN Devices: %@", descriptionOf(qdnDevices()));
}

std::string SDAutoUnlockTransport::state() const {
    std::string lines;
    for (const QDNDevice& device : qdnDevices())
        lines += formatText("'%@', %@, %@, %@, BT=%@\n", device.name, device.uniqueID, device.modelIdentifier,
                            device.productBuildVersion, device.bluetoothUUID);
    return "SDAutoUnlockTransport\n-------------\n\nUnlock QDN Devices\n-------------\n" +
           (lines.empty() ? "No devices registered\n" : lines);
}
