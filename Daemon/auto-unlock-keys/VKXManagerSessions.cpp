#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SessionKeys.h"
#include "Daemon/status/Preferences.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

Error keyError(std::int64_t code) { return {std::string(SFAutoUnlockErrorDomain), code}; }

// Nothing for a session that is missing, invalid, or fails its step.
std::optional<Bytes> firstStepOf(const SDAutoUnlockVKXManager::Session& session) {
    return session ? session->stepSessionWithData() : std::nullopt;
}

}  // namespace

// Both keys are read at one moment, since a remote key is good only with the local one that has signed it.
SDAutoUnlockVKXSession::Parameters SDAutoUnlockVKXManager::sessionParameters(const DeviceID& deviceID,
                                                                             SDAutoUnlockVKXSessionType type,
                                                                             bool originator) {
    return locked([&] {
        return SDAutoUnlockVKXSession::Parameters{
            localLTK_.value_or(Bytes()), remoteLTKForDeviceID(deviceID).value_or(Bytes()), type, originator, deviceID};
    });
}

// Answers the code for the key that is missing, else 0.
std::int64_t SDAutoUnlockVKXManager::checkSessionKeys(const SDAutoUnlockVKXSession::Parameters& parameters) const {
    const Bytes &local = parameters.localLTK, &remote = parameters.remoteLTK;
    if (!local.empty() && !remote.empty()) return 0;
    auto_unlock_log.error(
        "VKX session missing keys (device: %@, syncing %{public}@, local exists %{public}@, local LTK: %{private}@, "
        "remote exists %{public}@, remote LTK: %{private}@)",
        parameters.deviceID, flagText(viewSyncing()), flagText(!local.empty()), toHex(local), flagText(!remote.empty()),
        toHex(remote));
    return remote.empty() ? SDAutoUnlockKeyError::remoteLTKMissing : SDAutoUnlockKeyError::localLTKMissing;
}

SDAutoUnlockVKXManager::Session SDAutoUnlockVKXManager::openWithEscrowSecret(
    SDAutoUnlockVKXSession::Parameters parameters) {
    const char* purpose =
        parameters.sessionType == SDAutoUnlockVKXSessionType::authorization ? " for authorization" : "";
    std::optional<SecureBytes> secret = escrowSecretForDevice(parameters.deviceID);
    auto_unlock_log.notice("Escrow secret%{public}s (exists: %{public}@, device ID: %@)", purpose,
                           flagText(secret.has_value()), parameters.deviceID);
    if (!secret) {
        auto_unlock_log.error("Missing escrow%{public}s", purpose);
        return nullptr;
    }
    parameters.escrowSecret = *std::move(secret);
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

Result<SDAutoUnlockVKXManager::Session> SDAutoUnlockVKXManager::vkxPairingSessionForDeviceID(const DeviceID& deviceID,
                                                                                             bool originator) {
    checkRemoteLTKForDeviceID(deviceID);
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::pairing, originator);
    if (const std::int64_t code = checkSessionKeys(parameters)) return keyError(code);
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

SDAutoUnlockVKXManager::Session SDAutoUnlockVKXManager::vkxAuthSessionForDeviceID(const DeviceID& deviceID,
                                                                                  bool originator, bool usingEscrow) {
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::auth, originator);
    if (checkSessionKeys(parameters)) return nullptr;
    parameters.usingEscrow = usingEscrow;
    if (originator && usingEscrow) return openWithEscrowSecret(std::move(parameters));
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

SDAutoUnlockVKXManager::Session SDAutoUnlockVKXManager::vkxAuthorizationSessionForDeviceID(
    const DeviceID& deviceID, bool originator, const std::optional<Bytes>& externalVCMContext) {
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::authorization, originator);
    if (parameters.localLTK.empty() || parameters.remoteLTK.empty()) return nullptr;
    if (originator) return openWithEscrowSecret(std::move(parameters));
    parameters.externalVCMContext = externalVCMContext;
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

bool SDAutoUnlockVKXManager::canCreateTokenSessionForDeviceID(const DeviceID& deviceID) {
    const std::optional<Bytes> remoteLTK = remoteLTKForDeviceID(deviceID);
    return remoteLTK && SDVKXGetPeerState(*remoteLTK) == SDVKXPeerStateTokenAvailable;
}

// Prepared sessions

bool SDAutoUnlockVKXManager::cachedVKXSessionsEnabled() {
    return booleanValueForPreference("AUCachedVKXSessionsEnabled", false);
}

void SDAutoUnlockVKXManager::reloadVKXCaches() {
    if (!cachedVKXSessionsEnabled()) return;
    for (const DeviceID& deviceID : transport_->devicesWithLTKs())
        if (!deviceIsLocalDevice(deviceID) && escrowSecretExistsForDevice(deviceID)) createCacheForDeviceID(deviceID);
}

void SDAutoUnlockVKXManager::createCacheForDeviceID(const DeviceID& deviceID) {
    locked([&] {
        if (const auto old = vkxCacheForDeviceID(deviceID)) {
            auto_unlock_log.notice("Resetting old VKX cache (device id: %@)", deviceID);
            old->resetSessions();
        }
        auto_unlock_log.notice("Creating cache for device %@", deviceID);
        const auto cache = std::make_shared<SDAutoUnlockVKXCache>();

        const Session escrow = vkxAuthSessionForDeviceID(deviceID, /*originator=*/true, /*usingEscrow=*/true);
        if (auto step = firstStepOf(escrow)) {
            cache->escrowVKXSession = escrow;
            cache->setEscrowFirstStepData(*std::move(step));
        } else {
            auto_unlock_log.notice("Invalid escrow session");
        }

        const Session token = vkxAuthSessionForDeviceID(deviceID, /*originator=*/true);
        if (auto step = firstStepOf(token)) {
            cache->tokenVKXSession = token;
            cache->setTokenFirstStepData(*std::move(step));
        } else {
            auto_unlock_log.info("No token session");
        }

        if (cache->escrowVKXSession)
            cachedSessions_[deviceID] = cache;
        else
            auto_unlock_log.notice("Not storing cache, couldn't create escrow session");
    });
}

void SDAutoUnlockVKXManager::resetCachedSessionForDeviceID(const DeviceID& deviceID) {
    if (!cachedVKXSessionsEnabled() || !escrowSecretExistsForDevice(deviceID)) return;
    createCacheForDeviceID(deviceID);
    NotificationCenter::current()->post(SDAutoUnlockVKXManagerCachedSessionsChangedNotification);
}

void SDAutoUnlockVKXManager::clearAllVKXCaches() {
    locked([this] {
        for (const auto& [deviceID, cache] : cachedSessions_) cache->resetSessions();
        cachedSessions_.clear();
    });
}

std::shared_ptr<SDAutoUnlockVKXCache> SDAutoUnlockVKXManager::vkxCacheForDeviceID(const DeviceID& deviceID) {
    return locked([&] { return cachedSessions_.contains(deviceID) ? cachedSessions_.at(deviceID) : nullptr; });
}

void SDAutoUnlockVKXManager::removeVKXCacheForDeviceID(const DeviceID& deviceID) {
    locked([&] { cachedSessions_.erase(deviceID); });
}

std::optional<Bytes> SDAutoUnlockVKXManager::serializedExchangeRequests() {
    Dictionary requests;
    locked([&] {
        for (const auto& [deviceID, cache] : cachedSessions_) requests[deviceID] = cache->keyDataCache().data();
    });
    Result<Bytes> data = plist::write(requests);
    if (data) return *std::move(data);
    auto_unlock_log.error("Failed to serialize requests %@", data.error());
    return std::nullopt;
}

std::map<std::string, SDAutoUnlockKeyDataCache> SDAutoUnlockVKXManager::exchangeRequestsForData(ByteView data) {
    const Result<Dictionary> entries = plist::readDictionary(data);
    if (!entries) auto_unlock_log.error("Failed to deserialize exchange requests %@", entries.error());
    std::map<DeviceID, SDAutoUnlockKeyDataCache> requests;
    for (const Entry& entry : entries.valueOr({}))
        if (const Bytes* bytes = entry.value.as<Bytes>())
            if (const auto record = proto::decode<SDAutoUnlockKeyDataCache>(*bytes)) requests[entry.key] = *record;
    return requests;
}

// Messages

std::optional<ciphers::Sealed> SDAutoUnlockVKXManager::encryptMessageData(ByteView message, const DeviceID& deviceID) {
    if (const auto key = sessionKeyForDeviceID(deviceID))
        return ciphers::seal(*key, program_.device.random.bytes(ciphers::nonceSize), message);
    auto_unlock_log.error("Session key is missing (device ID: %@", deviceID);
    return std::nullopt;
}

std::optional<SecureBytes> SDAutoUnlockVKXManager::decryptWithKeyOfAny(const ciphers::Sealed& sealed,
                                                                       std::vector<DeviceID> candidates) {
    if (candidates.size() > 1) {
        locked([&] {
            std::stable_partition(candidates.begin(), candidates.end(),
                                  [this](const DeviceID& each) { return sessionKeys_->isCached(each); });
        });
        auto_unlock_log.notice("Attempting to decrypt message with sorted device IDs %@",
                               SFCompactStringFromCollection(candidates));
    }
    std::optional<SecureBytes> plaintext;
    std::vector<DeviceID> withKeys;
    for (const DeviceID& deviceID : candidates) {
        const auto key = sessionKeyForDeviceID(deviceID);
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

Result<SecureBytes> SDAutoUnlockVKXManager::decryptMessage(const ciphers::Sealed& sealed, const Uuid& bluetoothID,
                                                           CachedDevices cachedDevices) {
    const bool cached = cachedDevices == CachedDevices::yes;
    const std::vector<DeviceID> candidates = cached ? transport_->cachedQDNDeviceIDsForBluetoothID(bluetoothID)
                                                    : transport_->qdnDeviceIDsForBluetoothID(bluetoothID);
    auto_unlock_log.notice(cached ? "Decrypting with cached device IDs" : "Decrypting without cached device IDs");
    if (auto plaintext = decryptWithKeyOfAny(sealed, candidates)) return *std::move(plaintext);

    if (cached) {
        auto_unlock_log.notice("Failed to find key with cached devices, trying without cache");
        transport_->logBluetoothIDCache();
        return decryptMessage(sealed, bluetoothID, CachedDevices::no);
    }
    if (!candidates.empty()) return keyError(SDAutoUnlockKeyError::notDecrypted);
    auto_unlock_log.error("No QDN devices for bluetooth ID: %@", bluetoothID);
    return keyError(SDAutoUnlockKeyError::unknownBluetoothID);
}
