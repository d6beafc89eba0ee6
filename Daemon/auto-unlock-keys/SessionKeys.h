#pragma once

#include <map>

#include "platform/crypto/SecureBytes.h"
#include "platform/settings/Defaults.h"

// The keys with which messages are encrypted: one for each device, derived from its ranging key at the first use and
// kept in memory only. Ranging keys are changed through it, so that no old key stays. Used from one queue at a time.
class SessionKeys {
public:
    using DeviceID = std::string;

    SessionKeys();

    static SecureBytes deriveKeyFromSharedSecret(ByteView rangingKey);

    std::optional<SecureBytes> sessionKeyForDeviceID(const DeviceID& deviceID);
    bool isCached(const DeviceID& deviceID) const { return cachedSessionKeys_.contains(deviceID); }
    void updateSessionKeys() const;  // only logs

    // These answer whether they have changed something.
    bool storeRangingKey(ByteView key, const DeviceID& deviceID);
    bool deleteRangingKeyForDeviceID(const DeviceID& deviceID);
    bool deleteAllRangingKeys();
    bool rewriteOldRangingKeys();

    // The devices that are known to lack the key. The list is stored.
    std::vector<DeviceID> deviceIDsMissingSessionKey() const;
    void setDeviceIDsMissingSessionKey(const std::vector<DeviceID>& deviceIDs) const;
    bool addDeviceIDMissingSessionKey(const DeviceID& deviceID) const;  // false: it was there
    void removeDeviceIDMissingSessionKey(const DeviceID& deviceID) const;

private:
    void forget(const DeviceID& deviceID);

    const Defaults defaults_;
    std::map<DeviceID, SecureBytes> cachedSessionKeys_;
};
