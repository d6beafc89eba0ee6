#include "Daemon/auto-unlock-keys/KeyStoreSessions.h"

#include "Daemon/auto-unlock-keys/LongTermKeys.h"
#include "Daemon/auto-unlock-keys/UnlockSecrets.h"
#include "Daemon/status/Preferences.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Errors.h"

namespace {

// Answers the code for the key that is missing, else 0.
std::int64_t checkSessionKeys(const SDAutoUnlockVKXSession::Parameters& parameters) {
    const Bytes &local = parameters.localLTK, &remote = parameters.remoteLTK;
    if (!local.empty() && !remote.empty()) return 0;
    auto_unlock_log.error(
        "VKX session missing keys (device: %@, syncing %{public}@, local exists %{public}@, local LTK: %{private}@, "
        "remote exists %{public}@, remote LTK: %{private}@)",
        parameters.deviceID, flagText(LoopkeepCCIsKinvaleUnlockSyncing()), flagText(!local.empty()), toHex(local),
        flagText(!remote.empty()), toHex(remote));
    return remote.empty() ? SDAutoUnlockKeyError::remoteLTKMissing : SDAutoUnlockKeyError::localLTKMissing;
}

// Nothing for a session that is missing, invalid, or fails its step.
std::optional<Bytes> firstStepOf(const KeyStoreSessions::Session& session) {
    return session ? session->stepSessionWithData() : std::nullopt;
}

}  // namespace

SDAutoUnlockVKXSession::Parameters KeyStoreSessions::sessionParameters(const DeviceID& deviceID,
                                                                       SDAutoUnlockVKXSessionType type,
                                                                       bool originator) const {
    auto [local, remote] = ltks_.keysForDeviceID(deviceID);
    return {std::move(local), std::move(remote), type, originator, deviceID};
}

KeyStoreSessions::Session KeyStoreSessions::openWithEscrowSecret(SDAutoUnlockVKXSession::Parameters parameters) {
    const char* purpose =
        parameters.sessionType == SDAutoUnlockVKXSessionType::authorization ? " for authorization" : "";
    std::optional<SecureBytes> secret = secrets_.escrowSecretForDevice(parameters.deviceID);
    auto_unlock_log.notice("Escrow secret%{public}s (exists: %{public}@, device ID: %@)", purpose,
                           flagText(secret.has_value()), parameters.deviceID);
    if (!secret) {
        auto_unlock_log.error("Missing escrow%{public}s", purpose);
        return nullptr;
    }
    parameters.escrowSecret = *std::move(secret);
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

Result<KeyStoreSessions::Session> KeyStoreSessions::vkxPairingSessionForDeviceID(const DeviceID& deviceID,
                                                                                 bool originator) {
    ltks_.checkRemoteLTKForDeviceID(deviceID);
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::pairing, originator);
    if (const std::int64_t code = checkSessionKeys(parameters))
        return Error{std::string(SFAutoUnlockErrorDomain), code};
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

KeyStoreSessions::Session KeyStoreSessions::vkxAuthSessionForDeviceID(const DeviceID& deviceID, bool originator,
                                                                      bool usingEscrow) {
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::auth, originator);
    if (checkSessionKeys(parameters)) return nullptr;
    parameters.usingEscrow = usingEscrow;
    if (originator && usingEscrow) return openWithEscrowSecret(std::move(parameters));
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

KeyStoreSessions::Session KeyStoreSessions::vkxAuthorizationSessionForDeviceID(
    const DeviceID& deviceID, bool originator, const std::optional<Bytes>& externalVCMContext) {
    auto parameters = sessionParameters(deviceID, SDAutoUnlockVKXSessionType::authorization, originator);
    if (parameters.localLTK.empty() || parameters.remoteLTK.empty()) return nullptr;
    if (originator) return openWithEscrowSecret(std::move(parameters));
    parameters.externalVCMContext = externalVCMContext;
    return std::make_shared<SDAutoUnlockVKXSession>(std::move(parameters));
}

bool KeyStoreSessions::canCreateTokenSessionForDeviceID(const DeviceID& deviceID) {
    const std::optional<Bytes> remoteLTK = ltks_.remoteLTKForDeviceID(deviceID);
    return remoteLTK && SDVKXGetPeerState(*remoteLTK) == SDVKXPeerStateTokenAvailable;
}

// Prepared ones

bool KeyStoreSessions::cachedVKXSessionsEnabled() {
    return booleanValueForPreference("AUCachedVKXSessionsEnabled", false);
}

void KeyStoreSessions::reloadVKXCaches() {
    if (!cachedVKXSessionsEnabled()) return;
    for (const DeviceID& deviceID : ltks_.devicesWithLTKs())
        if (!ltks_.deviceIsLocalDevice(deviceID) && secrets_.escrowSecretExistsForDevice(deviceID))
            createCacheForDeviceID(deviceID);
}

void KeyStoreSessions::createCacheForDeviceID(const DeviceID& deviceID) {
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

    if (!cache->escrowVKXSession) return auto_unlock_log.notice("Not storing cache, couldn't create escrow session");
    const std::lock_guard lock(mutex_);
    cachedSessions_[deviceID] = cache;
}

void KeyStoreSessions::resetCachedSessionForDeviceID(const DeviceID& deviceID) {
    if (!cachedVKXSessionsEnabled() || !secrets_.escrowSecretExistsForDevice(deviceID)) return;
    createCacheForDeviceID(deviceID);
    NotificationCenter::current()->post(SDAutoUnlockVKXManagerCachedSessionsChangedNotification);
}

void KeyStoreSessions::clearAllVKXCaches() {
    std::unique_lock lock(mutex_);
    const auto former = std::exchange(cachedSessions_, {});
    lock.unlock();
    for (const auto& [deviceID, cache] : former) cache->resetSessions();
}

std::shared_ptr<SDAutoUnlockVKXCache> KeyStoreSessions::vkxCacheForDeviceID(const DeviceID& deviceID) const {
    const std::lock_guard lock(mutex_);
    const auto found = cachedSessions_.find(deviceID);
    return found == cachedSessions_.end() ? nullptr : found->second;
}

void KeyStoreSessions::removeVKXCacheForDeviceID(const DeviceID& deviceID) {
    std::unique_lock lock(mutex_);
    const auto former = cachedSessions_.extract(deviceID);
    lock.unlock();
}

std::optional<Bytes> KeyStoreSessions::serializedExchangeRequests() const {
    Dictionary requests;
    std::unique_lock lock(mutex_);
    for (const auto& [deviceID, cache] : cachedSessions_) requests[deviceID] = cache->keyDataCache().data();
    lock.unlock();
    Result<Bytes> data = plist::write(requests);
    if (data) return *std::move(data);
    auto_unlock_log.error("Failed to serialize requests %@", data.error());
    return std::nullopt;
}

std::map<std::string, SDAutoUnlockKeyDataCache> KeyStoreSessions::exchangeRequestsForData(ByteView data) {
    const Result<Dictionary> entries = plist::readDictionary(data);
    if (!entries) auto_unlock_log.error("Failed to deserialize exchange requests %@", entries.error());
    std::map<DeviceID, SDAutoUnlockKeyDataCache> requests;
    for (const Entry& entry : entries.valueOr({}))
        if (const Bytes* bytes = entry.value.as<Bytes>())
            if (const auto record = proto::decode<SDAutoUnlockKeyDataCache>(*bytes)) requests[entry.key] = *record;
    return requests;
}
