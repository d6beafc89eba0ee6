#pragma once

#include <functional>
#include <map>

#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "platform/queues/Queue.h"
#include "platform/settings/Defaults.h"

// What a pairing leaves on this device: a key's escrow secret, and the ranging key that both sides have. Messages are
// encrypted with a session key, which is derived from the ranging key at its first use and kept in memory only. For any
// queue of the daemon: one call at a time is at the secrets, on a queue of their own.
class UnlockSecrets {
public:
    using DeviceID = std::string;

    // The handler comes after each change of who has a session key, before the call that has made it returns.
    explicit UnlockSecrets(Task sessionKeysChanged);

    // Escrow secrets
    bool storeEscrowSecret(ByteView secret, const std::string& pairingID, const DeviceID& deviceID);
    std::optional<SecureBytes> escrowSecretForDevice(const DeviceID& deviceID);
    std::optional<std::string> keyPairingIDForDeviceID(const DeviceID& deviceID) const;
    bool escrowSecretExistsForDevice(const DeviceID& deviceID) const;  // also while it cannot be read
    bool deleteEscrowSecretForDeviceID(const DeviceID& deviceID);      // false: one may be left
    void deleteAllEscrowSecrets();

    // Ranging keys. These answer whether they have changed something.
    std::optional<SecureBytes> rangingKeyForDeviceID(const DeviceID& deviceID) const;
    bool storeRangingKey(ByteView key, const DeviceID& deviceID);
    bool deleteRangingKeyForDeviceID(const DeviceID& deviceID);
    bool deleteAllRangingKeys();
    bool rewriteOldRangingKeys();

    // Session keys
    static SecureBytes deriveKeyFromSharedSecret(ByteView rangingKey);
    std::optional<SecureBytes> sessionKeyForDeviceID(const DeviceID& deviceID);
    bool sessionKeyExistsForDeviceID(const DeviceID& deviceID) { return sessionKeyForDeviceID(deviceID).has_value(); }
    bool isCached(const DeviceID& deviceID) const;
    void updateSessionKeys() const;  // only logs

    // The devices that are known to lack the key. The list is stored.
    std::vector<DeviceID> deviceIDsMissingSessionKey() const;
    void addDeviceIDMissingSessionKey(const DeviceID& deviceID);
    void removeDeviceIDMissingSessionKey(const DeviceID& deviceID);
    void clearAllDeviceIDsMissingSessionKeys();

private:
    bool change(const std::function<bool()>& change);

    // On the guarding queue
    bool replaceRangingKey(ByteView key, const DeviceID& deviceID);
    void forget(const DeviceID& deviceID);
    void logSessionKeys() const;
    std::vector<DeviceID> storedMissing() const;
    void changeMissing(const std::function<void(std::vector<DeviceID>&)>& edit) const;

    const Task sessionKeysChanged_;
    const Defaults defaults_;

    const std::shared_ptr<Queue> queue_;  // guards the keychain's secrets, that list and these
    std::map<DeviceID, SecureBytes> cachedSessionKeys_;
};
