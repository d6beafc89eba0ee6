#pragma once

#include <map>
#include <mutex>

#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXSession.h"

class LongTermKeys;
class UnlockSecrets;

// Posted inside the daemon when a lock's prepared sessions were made anew.
inline constexpr std::string_view SDAutoUnlockVKXManagerCachedSessionsChangedNotification =
    "SDAutoUnlockVKXManagerCachedSessionsChangedNotification";

// Opens the key store's sessions with other devices, and keeps those that a key has prepared for its locks. For any
// queue of the daemon.
class KeyStoreSessions {
public:
    using DeviceID = std::string;
    // Null: keys are missing. One that is there may be invalid.
    using Session = std::shared_ptr<SDAutoUnlockVKXSession>;

    KeyStoreSessions(LongTermKeys& ltks, UnlockSecrets& secrets) : ltks_(ltks), secrets_(secrets) {}

    Result<Session> vkxPairingSessionForDeviceID(const DeviceID& deviceID, bool originator);  // SDAutoUnlockKeyErrors
    Session vkxAuthSessionForDeviceID(const DeviceID& deviceID, bool originator, bool usingEscrow = false);
    Session vkxAuthorizationSessionForDeviceID(const DeviceID& deviceID, bool originator,
                                               const std::optional<Bytes>& externalVCMContext = {});
    bool canCreateTokenSessionForDeviceID(const DeviceID& deviceID);

    // Prepared ones
    static bool cachedVKXSessionsEnabled();
    void reloadVKXCaches();
    void createCacheForDeviceID(const DeviceID& deviceID);
    void resetCachedSessionForDeviceID(const DeviceID& deviceID);
    void clearAllVKXCaches();
    std::shared_ptr<SDAutoUnlockVKXCache> vkxCacheForDeviceID(const DeviceID& deviceID) const;
    void removeVKXCacheForDeviceID(const DeviceID& deviceID);
    std::optional<Bytes> serializedExchangeRequests() const;
    static std::map<DeviceID, SDAutoUnlockKeyDataCache> exchangeRequestsForData(ByteView data);

private:
    SDAutoUnlockVKXSession::Parameters sessionParameters(const DeviceID& deviceID, SDAutoUnlockVKXSessionType type,
                                                         bool originator) const;
    Session openWithEscrowSecret(SDAutoUnlockVKXSession::Parameters parameters);

    LongTermKeys& ltks_;
    UnlockSecrets& secrets_;

    mutable std::mutex mutex_;
    std::map<DeviceID, std::shared_ptr<SDAutoUnlockVKXCache>> cachedSessions_;
};
