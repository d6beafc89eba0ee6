#pragma once

#include <map>

#include "Daemon/kinhop/SDActivityKey.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Program.h"

// Owns this device's advertisement key and those of the user's other devices, and keeps them in the keychain. No
// counter is used twice under one key, whenever the daemon dies. Lives on the main queue.
class SDActivityEncryptionManager {
public:
    using DecryptionKey = std::shared_ptr<SDActivityDecryptionKey>;

    static std::shared_ptr<SDActivityEncryptionManager> sharedEncryptionManager();  // nullptr: no hand-over here

    SDActivityEncryptionManager();

    Task keysDeleted;  // what was sealed so far can no longer be read by anybody

    const SDActivityEncryptionKey& encryptionKey();                         // loads or makes it
    SDActivityAdvertisement encrypt(const SDActivityAdvertisement& plain);  // under the next counter
    std::optional<Bytes> dataRepresentationForCurrentEncryptionKey();       // wrapped, if there is a wrapping key

    DecryptionKey decryptionKeyForDeviceIdentifier(const std::string& device);
    DecryptionKey cachedDecryptionKeyForDeviceIdentifier(const std::string& device) const;
    DecryptionKey newDecryptionKeyFromDataRepresentation(const std::optional<Bytes>& data);
    void setDecryptionKey(const DecryptionKey& key, const std::string& device);
    // Stores a key that a device has sent, unless the one that is held is as new.
    void setDecryptionKeyDataRepresentation(const std::optional<Bytes>& data, const std::string& device);

    bool deleteAllEncryptionAndDecryptionKeys();  // false: they still lie in the keychain, and this comes again
    std::string state();

private:
    void loadEncryptionKey();
    void generateNewEncryptionKey();
    void persistCounter();
    const std::optional<SecureBytes>& loadWrappingKeyData();

    std::map<std::string, DecryptionKey> deviceIdentifierToDecryptionKey_;
    std::optional<SDActivityEncryptionKey> encryptionKey_;
    bool encryptionKeyIsStored_ = false;
    std::optional<SecureBytes> wrappingKey_;  // looked for at each use until there is one
    Subscription resetRequests_;
    Backoff deletion_{Program::current().mainQueue, [this] { deleteAllEncryptionAndDecryptionKeys(); }};
};
