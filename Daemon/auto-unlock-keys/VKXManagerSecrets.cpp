#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SessionKeys.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

// Escrow secrets

bool SDAutoUnlockVKXManager::storeEscrowSecret(ByteView secret, const std::string& pairingID,
                                               const DeviceID& deviceID) {
    return locked([&] { return unlockKeychain::storeEscrowSecret(secret, pairingID, deviceID); });
}

std::optional<SecureBytes> SDAutoUnlockVKXManager::escrowSecretForDevice(const DeviceID& deviceID) {
    return locked([&] { return unlockKeychain::escrowSecretForDevice(deviceID); });
}

std::optional<std::string> SDAutoUnlockVKXManager::keyPairingIDForDeviceID(const DeviceID& deviceID) {
    return unlockKeychain::keyPairingIDForDeviceID(deviceID);
}

bool SDAutoUnlockVKXManager::escrowSecretExistsForDevice(const DeviceID& deviceID) {
    return unlockKeychain::escrowSecretExistsForDevice(deviceID);
}

std::optional<Date> SDAutoUnlockVKXManager::escrowSecretCreationDateForDeviceID(const DeviceID& deviceID) {
    return unlockKeychain::escrowSecretCreationDateForDeviceID(deviceID);
}

void SDAutoUnlockVKXManager::deleteEscrowSecretForDeviceID(const DeviceID& deviceID) {
    locked([&] { unlockKeychain::deleteEscrowSecretForDeviceID(deviceID); });
}

void SDAutoUnlockVKXManager::deleteAllEscrowSecrets() { locked(unlockKeychain::deleteAllEscrowSecrets); }

// Ranging keys and session keys

// The change answers whether it has made one. The transport's records tell who has a session key.
bool SDAutoUnlockVKXManager::changeSessionKeys(const std::function<bool()>& change) {
    if (!locked(change)) return false;
    transport_->refreshAutoUnlockDeviceCache();
    if (role_ == AutoUnlockRole::lock) updateDynamicStoreEnabled();
    return true;
}

bool SDAutoUnlockVKXManager::storeRangingKey(ByteView key, const DeviceID& deviceID) {
    return changeSessionKeys([&] { return sessionKeys_->storeRangingKey(key, deviceID); });
}

std::optional<SecureBytes> SDAutoUnlockVKXManager::rangingKeyForDeviceID(const DeviceID& deviceID) {
    return unlockKeychain::rangingKeyForDeviceID(deviceID);
}

void SDAutoUnlockVKXManager::deleteRangingKeyForDeviceID(const DeviceID& deviceID) {
    changeSessionKeys([&] { return sessionKeys_->deleteRangingKeyForDeviceID(deviceID); });
}

void SDAutoUnlockVKXManager::deleteAllRangingKeys() {
    changeSessionKeys([this] { return sessionKeys_->deleteAllRangingKeys(); });
}

void SDAutoUnlockVKXManager::updateRangingKeysIfNeccesary() {
    if (monitor_->deviceWasUnlockedOnce()) changeSessionKeys([this] { return sessionKeys_->rewriteOldRangingKeys(); });
}

std::optional<SecureBytes> SDAutoUnlockVKXManager::sessionKeyForDeviceID(const DeviceID& deviceID) {
    return locked([&] { return sessionKeys_->sessionKeyForDeviceID(deviceID); });
}

bool SDAutoUnlockVKXManager::sessionKeyExistsForDeviceID(const DeviceID& deviceID) {
    return sessionKeyForDeviceID(deviceID).has_value();
}

std::vector<std::string> SDAutoUnlockVKXManager::deviceIDsMissingSessionKey() {
    return locked([this] { return sessionKeys_->deviceIDsMissingSessionKey(); });
}

void SDAutoUnlockVKXManager::addDeviceIDMissingSessionKey(const DeviceID& deviceID) {
    changeSessionKeys([&] { return sessionKeys_->addDeviceIDMissingSessionKey(deviceID); });
}

void SDAutoUnlockVKXManager::removeDeviceIDMissingSessionKey(const DeviceID& deviceID) {
    changeSessionKeys([&] {
        sessionKeys_->removeDeviceIDMissingSessionKey(deviceID);
        return true;
    });
}

void SDAutoUnlockVKXManager::clearAllDeviceIDsMissingSessionKeys() {
    changeSessionKeys([this] {
        sessionKeys_->setDeviceIDsMissingSessionKey({});
        return true;
    });
}

// Who unlocks whom

bool SDAutoUnlockVKXManager::deviceEnabledAsKey(const DeviceID& deviceID) {
    return locked([&] {
        const std::optional<Bytes> remoteLTK = remoteLTKForDeviceID(deviceID);
        if (!remoteLTK || !localLTK_) return false;
        const SDVKXKeys keys{*localLTK_, *remoteLTK};
        if (!SDVKXCreateAuthSession(keys, {.usingEscrow = true}, SDVKXProbe::yes).recordExists()) return false;

        const bool hasRangingKey = rangingKeyForDeviceID(deviceID).has_value();
        const bool hasCompanion = companionIDForWatchID(deviceID).has_value(), syncs = viewSyncing();
        if (hasRangingKey && hasCompanion && syncs) return true;
        auto_unlock_log.error(
            "Device not enabled but can create session (device: %@, ranging key exists: %{public}@, companion ID "
            "exists: %{public}@, view syncing: %{public}@)",
            deviceID, flagText(hasRangingKey), flagText(hasCompanion), flagText(syncs));
        return false;
    });
}

bool SDAutoUnlockVKXManager::escrowSecretExistsForAnyOf(const std::vector<DeviceID>& deviceIDs) {
    const auto found = std::ranges::find_if(deviceIDs, [this](const DeviceID& deviceID) {
        return !deviceIsLocalDevice(deviceID) && escrowSecretExistsForDevice(deviceID);
    });
    if (found == deviceIDs.end()) return false;
    auto_unlock_log.debug("Escrow secret exists %@", *found);
    return true;
}

bool SDAutoUnlockVKXManager::deviceEnabledAsKeyForAnyDevice() {
    return escrowSecretExistsForAnyOf(transport_->devicesWithLTKs());
}

bool SDAutoUnlockVKXManager::deviceEnabledAsKeyForAnyQDNDevice() {
    return escrowSecretExistsForAnyOf(transport_->qdnDevicesIDs());
}

bool SDAutoUnlockVKXManager::localDeviceEnabledAsKey() {
    return monitor_->deviceWasUnlockedOnce() ? deviceEnabledAsKeyForAnyDevice() : deviceEnabledAsKeyForAnyQDNDevice();
}

bool SDAutoUnlockVKXManager::disablePairingWithKeyDevice(const DeviceID& watchID) {
    const bool disabled = locked([&] { return removeEscrowRecordLocked(watchID); });
    removePairingRecordForWatchID(watchID);
    deleteRangingKeyForDeviceID(watchID);
    updateDynamicStoreEnabled();
    return disabled;
}

void SDAutoUnlockVKXManager::disablePairingForAllKeyDevices() {
    const std::vector<DeviceID> watchIDs = allPairedWatchDeviceIDs();
    auto_unlock_log.notice("Disabling pairing for all keys %@", SFCompactStringFromCollection(watchIDs));
    for (const DeviceID& watchID : watchIDs) {
        if (const auto sessions = sessionManager())
            sessions->sendDisableMessageToDeviceID(watchID, pairingIDForWatchID(watchID));
        if (!deviceIsLocalDevice(watchID)) disablePairingWithKeyDevice(watchID);
    }
    deleteAllRangingKeys();
}

void SDAutoUnlockVKXManager::deleteEscrowSecretForAllDevices() {
    const std::shared_ptr<AutoUnlockSessions> sessions = sessionManager();
    for (const DeviceID& deviceID : transport_->devicesWithLTKs()) {
        if (deviceIsLocalDevice(deviceID)) continue;
        const std::optional<std::string> pairingID = keyPairingIDForDeviceID(deviceID);
        deleteEscrowSecretForDeviceID(deviceID);
        deleteRangingKeyForDeviceID(deviceID);
        if (pairingID && sessions) sessions->sendDisableMessageToDeviceID(deviceID, pairingID);
    }
    deleteAllEscrowSecrets();
    deleteAllRangingKeys();
    clearAllVKXCaches();
    if (sessions) sessions->clearAllKeysWithTokens();
    updateDynamicStoreEnabled();
}
