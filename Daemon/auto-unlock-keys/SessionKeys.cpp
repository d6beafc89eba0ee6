#include "Daemon/auto-unlock-keys/SessionKeys.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "Daemon/status/Preferences.h"
#include "platform/crypto/Ciphers.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {
constexpr std::string_view devicesMissingSessionKeyKey = "AutoUnlockDevicesMissingSessionKey";
}

SessionKeys::SessionKeys() : defaults_(daemonDefaultsDomain) {}

SecureBytes SessionKeys::deriveKeyFromSharedSecret(ByteView rangingKey) {
    // Peers count the zero at the end of each.
    static constexpr std::uint8_t salt[] = "KeyDerivePepr1", info[] = "RangeSessionCx";
    return ciphers::deriveKeySha512(rangingKey, salt, info);
}

std::optional<SecureBytes> SessionKeys::sessionKeyForDeviceID(const DeviceID& deviceID) {
    if (deviceID.empty()) {
        auto_unlock_log.error("Device ID missing for session key");
        return std::nullopt;
    }
    if (isCached(deviceID)) return cachedSessionKeys_.at(deviceID);
    const auto rangingKey = unlockKeychain::rangingKeyForDeviceID(deviceID);
    if (!rangingKey) return std::nullopt;
    return cachedSessionKeys_[deviceID] = deriveKeyFromSharedSecret(*rangingKey);
}

void SessionKeys::updateSessionKeys() const {
    std::vector<DeviceID> devices;
    for (const auto& [deviceID, key] : cachedSessionKeys_) devices.push_back(deviceID);
    auto_unlock_log.notice("Cached session keys for devices %@", SFCompactStringFromCollection(devices));
}

void SessionKeys::forget(const DeviceID& deviceID) {
    cachedSessionKeys_.erase(deviceID);
    removeDeviceIDMissingSessionKey(deviceID);
    updateSessionKeys();
}

bool SessionKeys::storeRangingKey(ByteView key, const DeviceID& deviceID) {
    if (!unlockKeychain::storeRangingKey(key, deviceID)) return false;
    forget(deviceID);
    return true;
}

bool SessionKeys::deleteRangingKeyForDeviceID(const DeviceID& deviceID) {
    if (!unlockKeychain::deleteRangingKeyForDeviceID(deviceID)) return false;
    forget(deviceID);
    return true;
}

bool SessionKeys::deleteAllRangingKeys() {
    if (!unlockKeychain::deleteAllRangingKeys()) return false;
    cachedSessionKeys_.clear();
    setDeviceIDsMissingSessionKey({});
    return true;
}

bool SessionKeys::rewriteOldRangingKeys() {
    bool rewritten = false;
    for (const DeviceID& deviceID : unlockKeychain::devicesWithVisibleRangingKeys()) {
        const auto key = unlockKeychain::rangingKeyForDeviceID(deviceID);
        if (!key) continue;
        auto_unlock_log.notice("Updating session key (device id: %@)", deviceID);
        rewritten |= storeRangingKey(*key, deviceID);
    }
    return rewritten;
}

std::vector<SessionKeys::DeviceID> SessionKeys::deviceIDsMissingSessionKey() const {
    return textsIn(defaults_.value(devicesMissingSessionKeyKey));
}

void SessionKeys::setDeviceIDsMissingSessionKey(const std::vector<DeviceID>& deviceIDs) const {
    if (const auto stored = defaults_.set(devicesMissingSessionKeyKey, toArray(deviceIDs)); !stored)
        auto_unlock_log.error("Failed to store the devices without a session key: %@", stored.error());
}

bool SessionKeys::addDeviceIDMissingSessionKey(const DeviceID& deviceID) const {
    std::vector<DeviceID> missing = deviceIDsMissingSessionKey();
    if (std::ranges::count(missing, deviceID) > 0) return false;
    missing.push_back(deviceID);
    setDeviceIDsMissingSessionKey(missing);
    return true;
}

void SessionKeys::removeDeviceIDMissingSessionKey(const DeviceID& deviceID) const {
    std::vector<DeviceID> missing = deviceIDsMissingSessionKey();
    std::erase(missing, deviceID);
    setDeviceIDsMissingSessionKey(missing);
}
