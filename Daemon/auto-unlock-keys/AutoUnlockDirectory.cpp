#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/status/AccountChange.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusNames.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

bool isBlocked(const std::string& deviceID, std::string_view logFormat) {
    const bool blocked = std::ranges::count(textsIn(copySharingPrefValue("AUDeviceBlackList")), deviceID) > 0;
    if (blocked) auto_unlock_log.notice(logFormat, deviceID);
    return blocked;
}

}  // namespace

std::shared_ptr<AutoUnlockDirectory> AutoUnlockDirectory::sharedDirectory() {
    return Program::current().shared<AutoUnlockDirectory>();
}

AutoUnlockDirectory::AutoUnlockDirectory()
    : watches(Device::current()),
      cloudPairRetries(Device::current()),
      transport_(SDAutoUnlockTransport::sharedTransport()),
      keys_(SDAutoUnlockVKXManager::sharedManager()),
      queue_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.directory-queue")) {}

void AutoUnlockDirectory::published() {
    const auto observe = [this](std::string_view name, auto handler) {
        observers_.push_back(NotificationCenter::current()->observe(name, weakly(this, handler)));
    };
    observe(SDAutoUnlockVKXManagerKeysChangedNotification,
            [](AutoUnlockDirectory& self, const Notification&) { self.refreshAutoUnlockDeviceCache(); });
    observe(kStatusVelmarIDChanged, [](AutoUnlockDirectory& self, const Notification& note) {
        if (AccountChange::in(note).signsOut()) self.watches.resetCuffinExisted();
    });
}

// Lists

AutoUnlockDirectory::Records AutoUnlockDirectory::autoUnlockEligibleDevicesWithCloudPairing(CloudPairing cloudPairing) {
    return queue_->syncValue([&] { return onqueue_autoUnlockEligibleDevices(cloudPairing); });
}

AutoUnlockDirectory::Records AutoUnlockDirectory::onqueue_autoUnlockEligibleDevices(CloudPairing cloudPairing) {
    clearAutoUnlockDeviceCache();
    Records eligible;
    for (const QDNDevice& device : transport_->qdnDevices()) {
        auto record = autoUnlockDeviceForQDNDevice(device, cloudPairing);
        if (!record || (record->type() != SFAutoUnlockDeviceType::watch && !showOtherDevices())) continue;
        if (!watchVersionEligibleForDevice(device)) continue;
        if (isBlocked(record->uniqueID, "Skipping device in blacklist (device ID: %@)")) continue;
        record->keyExists = keys_->ltks.ltkExistsForKeyDevice(device.uniqueIDOverride);
        eligible.push_back(*record);

        const std::lock_guard lock(mutex_);
        autoUnlockDeviceCache_[record->uniqueID] = *record;
    }
    if (eligible.empty())
        watches.noteEmptyList(transport_->activityServiceHasWatch());
    else
        watches.noteListWithWatch();
    return eligible;
}

AutoUnlockDirectory::Records AutoUnlockDirectory::enabledAutoUnlockDevicesUsingCache(Cached cached) {
    return queue_->syncValue([&] { return onqueue_enabledAutoUnlockDevicesUsingCache(cached); });
}

AutoUnlockDirectory::Records AutoUnlockDirectory::onqueue_enabledAutoUnlockDevicesUsingCache(Cached cached) {
    Records enabled;
    for (const QDNDevice& device : transport_->qdnDevices()) {
        if (AutoUnlockPeers::deviceTypeForDevice(device) != SFAutoUnlockDeviceType::watch) continue;
        if (!keys_->ltks.ltkExistsForKeyDevice(device.uniqueIDOverride)) continue;
        const auto record = autoUnlockDeviceForQDNDevice(device, CloudPairing::required, cached);
        if (!record || !record->unlockEnabled) continue;
        if (!isBlocked(record->uniqueID, "Skipping enabled device in blacklist (device ID: %@)"))
            enabled.push_back(*record);
    }
    return enabled;
}

AutoUnlockDirectory::Records AutoUnlockDirectory::connectionCacheDevices() {
    Records records = enabledAutoUnlockDevices();
    std::erase_if(records, [](const SFAutoUnlockDevice& record) { return !record.supportsConnectionCache; });
    return records;
}

void AutoUnlockDirectory::refreshAutoUnlockDeviceCache() {
    queue_->sync([this] {
        clearAutoUnlockDeviceCache();
        onqueue_enabledAutoUnlockDevicesUsingCache(Cached::no);
    });
}

std::set<Uuid> AutoUnlockDirectory::approveBluetoothIDs() {
    std::unique_lock lock(mutex_);
    if (!cachedApproveBluetoothIDs_) {
        lock.unlock();
        updateApproveBluetoothIDs();
        lock.lock();
    }
    return *cachedApproveBluetoothIDs_;
}

void AutoUnlockDirectory::updateApproveBluetoothIDs() {
    std::set<Uuid> approving;
    const bool changed = queue_->syncValue([&] {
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

std::optional<SFAutoUnlockDevice> AutoUnlockDirectory::autoUnlockDeviceForDeviceID(std::string_view deviceID) {
    const std::optional<QDNDevice> device = transport_->qdnDeviceForUniqueID(deviceID);
    return device ? autoUnlockDeviceForQDNDevice(*device) : std::nullopt;
}

std::optional<SFAutoUnlockDevice> AutoUnlockDirectory::autoUnlockDeviceForBluetoothID(const Uuid& bluetoothID,
                                                                                      Cached cached) {
    const std::optional<QDNDevice> device = transport_->qdnDeviceForBluetoothID(bluetoothID);
    return device ? autoUnlockDeviceForQDNDevice(*device, CloudPairing::optional, cached) : std::nullopt;
}

std::optional<SFAutoUnlockDevice> AutoUnlockDirectory::autoUnlockDeviceForQDNDevice(const QDNDevice& device,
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

SFAutoUnlockDevice AutoUnlockDirectory::buildRecord(const QDNDevice& device) const {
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

    UnlockSecrets& secrets = keys_->secrets;
    record.supportsEncryption = version > 3 && secrets.sessionKeyExistsForDeviceID(deviceID) &&
                                std::ranges::count(secrets.deviceIDsMissingSessionKey(), deviceID) == 0 &&
                                !disableEncryption();
    if (role_ == AutoUnlockRole::lock) {
        record.unlockEnabled = keys_->deviceEnabledAsKey(deviceID);
        record.proxyBluetoothID = proxyBluetoothDeviceIDForDeviceID(deviceID);
    }
    return record;
}

SFAutoUnlockDevice AutoUnlockDirectory::placeholderDevice() {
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

void AutoUnlockDirectory::clearAutoUnlockDeviceCache() {
    auto_unlock_log.notice("Clearing Auto Unlock device cache");
    const std::lock_guard lock(mutex_);
    autoUnlockDeviceCache_.clear();
    ++deviceCacheClearings_;
}

std::optional<Uuid> AutoUnlockDirectory::proxyBluetoothDeviceIDForDeviceID(const std::string& watchID) const {
    const std::optional<std::string> companionID = keys_->pairings.companionIDForWatchID(watchID);
    if (!companionID) return std::nullopt;
    const std::optional<Uuid> bluetoothID = transport_->bluetoothIDForQDNID(*companionID);
    if (!bluetoothID) auto_unlock_log.error("Proxy device not cloud paired");
    return bluetoothID;
}

std::string AutoUnlockDirectory::modelNameForDevice(const QDNDevice& device) {
    switch (AutoUnlockPeers::deviceTypeForDevice(device)) {
        case SFAutoUnlockDeviceType::watch: return "Cuffin";
        case SFAutoUnlockDeviceType::phone: return "Pellix";
        case SFAutoUnlockDeviceType::tablet: return "Tabrin";
        default: return "Vantor";
    }
}

std::string AutoUnlockDirectory::nameForDevice(const QDNDevice& device) {
    return showIDInName() ? formatText("%@ (%@)", device.name, device.uniqueIDOverride) : device.name;
}

bool AutoUnlockDirectory::watchVersionEligibleForDevice(const QDNDevice& device) {
    auto_unlock_log.notice("Device version: %d", device.operatingSystemVersion.major);
    return device.operatingSystemVersion.major > 2;
}

bool AutoUnlockDirectory::showIDInName() { return booleanValueForPreference("AUShowIDInName", false); }
bool AutoUnlockDirectory::showOtherDevices() { return booleanValueForPreference("AUShowOtherDevices", false); }
bool AutoUnlockDirectory::disableEncryption() { return booleanValueForPreference("AUDisableEncryption", false); }
