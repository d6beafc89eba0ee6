#include "Daemon/auto-unlock-keys/UnlockSecrets.h"

#include <algorithm>

#include "Daemon/status/Preferences.h"
#include "platform/crypto/Ciphers.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {
constexpr std::string_view devicesMissingSessionKeyKey = "AutoUnlockDevicesMissingSessionKey";
}

UnlockSecrets::UnlockSecrets(Task sessionKeysChanged)
    : sessionKeysChanged_(std::move(sessionKeysChanged)),
      defaults_(daemonDefaultsDomain),
      queue_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.secrets-queue")) {}

// Escrow secrets

bool UnlockSecrets::storeEscrowSecret(ByteView secret, const std::string& pairingID, const DeviceID& deviceID) {
    return queue_->syncValue([&] { return unlockKeychain::storeEscrowSecret(secret, pairingID, deviceID); });
}

std::optional<SecureBytes> UnlockSecrets::escrowSecretForDevice(const DeviceID& deviceID) {
    return queue_->syncValue([&] { return unlockKeychain::escrowSecretForDevice(deviceID); });
}

std::optional<std::string> UnlockSecrets::keyPairingIDForDeviceID(const DeviceID& deviceID) const {
    return unlockKeychain::keyPairingIDForDeviceID(deviceID);
}

bool UnlockSecrets::escrowSecretExistsForDevice(const DeviceID& deviceID) const {
    return unlockKeychain::escrowSecretExistsForDevice(deviceID);
}

bool UnlockSecrets::deleteEscrowSecretForDeviceID(const DeviceID& deviceID) {
    return queue_->syncValue([&] { return unlockKeychain::deleteEscrowSecretForDeviceID(deviceID); });
}

void UnlockSecrets::deleteAllEscrowSecrets() { queue_->sync(unlockKeychain::deleteAllEscrowSecrets); }

// Ranging keys. A session key goes with the one that it was derived from.

bool UnlockSecrets::change(const std::function<bool()>& change) {
    const bool changed = queue_->syncValue(std::cref(change));
    if (changed) sessionKeysChanged_();
    return changed;
}

std::optional<SecureBytes> UnlockSecrets::rangingKeyForDeviceID(const DeviceID& deviceID) const {
    return unlockKeychain::rangingKeyForDeviceID(deviceID);
}

bool UnlockSecrets::storeRangingKey(ByteView key, const DeviceID& deviceID) {
    return change([&] { return replaceRangingKey(key, deviceID); });
}

bool UnlockSecrets::deleteRangingKeyForDeviceID(const DeviceID& deviceID) {
    return change([&] {
        const bool deleted = unlockKeychain::deleteRangingKeyForDeviceID(deviceID);
        if (deleted) forget(deviceID);
        return deleted;
    });
}

bool UnlockSecrets::deleteAllRangingKeys() {
    return change([this] {
        if (!unlockKeychain::deleteAllRangingKeys()) return false;
        cachedSessionKeys_.clear();
        changeMissing([](std::vector<DeviceID>& missing) { missing.clear(); });
        return true;
    });
}

bool UnlockSecrets::rewriteOldRangingKeys() {
    return change([this] {
        bool rewritten = false;
        for (const DeviceID& deviceID : unlockKeychain::devicesWithVisibleRangingKeys()) {
            const auto key = unlockKeychain::rangingKeyForDeviceID(deviceID);
            if (!key) continue;
            auto_unlock_log.notice("Updating session key (device id: %@)", deviceID);
            rewritten |= replaceRangingKey(*key, deviceID);
        }
        return rewritten;
    });
}

bool UnlockSecrets::replaceRangingKey(ByteView key, const DeviceID& deviceID) {
    const bool stored = unlockKeychain::storeRangingKey(key, deviceID);
    if (stored) forget(deviceID);
    return stored;
}

void UnlockSecrets::forget(const DeviceID& deviceID) {
    cachedSessionKeys_.erase(deviceID);
    changeMissing([&](std::vector<DeviceID>& missing) { std::erase(missing, deviceID); });
    logSessionKeys();
}

// Session keys

SecureBytes UnlockSecrets::deriveKeyFromSharedSecret(ByteView rangingKey) {
    // Peers count the zero at the end of each.
    static constexpr std::uint8_t salt[] = "KeyDerivePepr1", info[] = "RangeSessionCx";
    return ciphers::deriveKeySha512(rangingKey, salt, info);
}

std::optional<SecureBytes> UnlockSecrets::sessionKeyForDeviceID(const DeviceID& deviceID) {
    if (deviceID.empty()) {
        auto_unlock_log.error("Device ID missing for session key");
        return std::nullopt;
    }
    return queue_->syncValue([&]() -> std::optional<SecureBytes> {
        if (const auto known = cachedSessionKeys_.find(deviceID); known != cachedSessionKeys_.end())
            return known->second;
        const auto rangingKey = unlockKeychain::rangingKeyForDeviceID(deviceID);
        if (!rangingKey) return std::nullopt;
        return cachedSessionKeys_[deviceID] = deriveKeyFromSharedSecret(*rangingKey);
    });
}

bool UnlockSecrets::isCached(const DeviceID& deviceID) const {
    return queue_->syncValue([&] { return cachedSessionKeys_.contains(deviceID); });
}

void UnlockSecrets::updateSessionKeys() const {
    queue_->sync([this] { logSessionKeys(); });
}

void UnlockSecrets::logSessionKeys() const {
    std::vector<DeviceID> devices;
    for (const auto& [deviceID, key] : cachedSessionKeys_) devices.push_back(deviceID);
    auto_unlock_log.notice("Cached session keys for devices %@", SFCompactStringFromCollection(devices));
}

// Devices without one

std::vector<UnlockSecrets::DeviceID> UnlockSecrets::deviceIDsMissingSessionKey() const {
    return queue_->syncValue([this] { return storedMissing(); });
}

void UnlockSecrets::addDeviceIDMissingSessionKey(const DeviceID& deviceID) {
    change([&] {
        if (std::ranges::count(storedMissing(), deviceID) > 0) return false;
        changeMissing([&](std::vector<DeviceID>& missing) { missing.push_back(deviceID); });
        return true;
    });
}

void UnlockSecrets::removeDeviceIDMissingSessionKey(const DeviceID& deviceID) {
    change([&] {
        changeMissing([&](std::vector<DeviceID>& missing) { std::erase(missing, deviceID); });
        return true;
    });
}

void UnlockSecrets::clearAllDeviceIDsMissingSessionKeys() {
    change([this] {
        changeMissing([](std::vector<DeviceID>& missing) { missing.clear(); });
        return true;
    });
}

std::vector<UnlockSecrets::DeviceID> UnlockSecrets::storedMissing() const {
    return textsIn(defaults_.value(devicesMissingSessionKeyKey));
}

void UnlockSecrets::changeMissing(const std::function<void(std::vector<DeviceID>&)>& edit) const {
    if (const auto stored = defaults_.updateTexts(devicesMissingSessionKeyKey, edit); !stored)
        auto_unlock_log.error("Failed to store the devices without a session key: %@", stored.error());
}
