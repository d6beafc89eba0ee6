#include "Daemon/auto-unlock-keys/MessageCipher.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/AutoUnlockPeers.h"
#include "Daemon/auto-unlock-keys/SDVKX.h"
#include "Daemon/auto-unlock-keys/UnlockSecrets.h"
#include "platform/queues/Device.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFUtilities.h"

namespace {

Error keyError(std::int64_t code) { return {std::string(SFAutoUnlockErrorDomain), code}; }

}  // namespace

std::optional<ciphers::Sealed> MessageCipher::encryptMessageData(ByteView message, const DeviceID& deviceID) {
    if (const auto key = secrets_.sessionKeyForDeviceID(deviceID))
        return ciphers::seal(*key, Device::current().random.bytes(ciphers::nonceSize), message);
    auto_unlock_log.error("Session key is missing (device ID: %@", deviceID);
    return std::nullopt;
}

std::optional<SecureBytes> MessageCipher::decryptWithKeyOfAny(const ciphers::Sealed& sealed,
                                                              std::vector<DeviceID> candidates) {
    if (candidates.size() > 1) {
        std::stable_partition(candidates.begin(), candidates.end(),
                              [this](const DeviceID& each) { return secrets_.isCached(each); });
        auto_unlock_log.notice("Attempting to decrypt message with sorted device IDs %@",
                               SFCompactStringFromCollection(candidates));
    }
    std::optional<SecureBytes> plaintext;
    std::vector<DeviceID> withKeys;
    for (const DeviceID& deviceID : candidates) {
        const auto key = secrets_.sessionKeyForDeviceID(deviceID);
        if (!key) continue;
        withKeys.push_back(deviceID);
        plaintext = ciphers::open(*key, sealed);
        if (plaintext) {
            auto_unlock_log.notice("Decrypted message (deviceID: %@, length: %ld)", deviceID, plaintext->size());
            break;
        }
        auto_unlock_log.error("Error decryption failure (device ID: %@, error %ld)", deviceID, kSFStatusNotProven);
    }
    auto_unlock_log.notice("Devices with session keys: %@", SFCompactStringFromCollection(withKeys));
    return plaintext;
}

Result<SecureBytes> MessageCipher::decryptMessage(const ciphers::Sealed& sealed, const Uuid& bluetoothID,
                                                  CachedDevices cachedDevices) {
    const bool cached = cachedDevices == CachedDevices::yes;
    const std::vector<DeviceID> candidates =
        cached ? peers_.cachedQDNDeviceIDsForBluetoothID(bluetoothID) : peers_.qdnDeviceIDsForBluetoothID(bluetoothID);
    auto_unlock_log.notice(cached ? "Decrypting with cached device IDs" : "Decrypting without cached device IDs");
    if (auto plaintext = decryptWithKeyOfAny(sealed, candidates)) return *std::move(plaintext);

    if (cached) {
        auto_unlock_log.notice("Failed to find key with cached devices, trying without cache");
        peers_.logBluetoothIDCache();
        return decryptMessage(sealed, bluetoothID, CachedDevices::no);
    }
    if (!candidates.empty()) return keyError(SDAutoUnlockKeyError::notDecrypted);
    auto_unlock_log.error("No QDN devices for bluetooth ID: %@", bluetoothID);
    return keyError(SDAutoUnlockKeyError::unknownBluetoothID);
}
