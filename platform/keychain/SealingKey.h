#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Device.h"

// The device's own key, with which the keychain seals its secrets. For any thread.
struct SealingKey {
    virtual ~SealingKey() = default;

    virtual Result<SecureBytes> forSealing() = 0;  // made at the first call
    virtual Result<SecureBytes> forUnsealing() = 0;

    // Seals under a key that is new each time and bound to the place, so that no stored thing can pass for another.
    Result<Bytes> seal(ByteView clear, ByteView place, Random& random);
    Result<Bytes> unseal(ByteView sealed, ByteView place);
};

// Keeps it in a file of the device that only the user can read.
std::shared_ptr<SealingKey> sealingKeyInFile(Device& device);
std::shared_ptr<SealingKey> sealingKeyInFile(Device& device, Path folder);  // another key, for other secrets
