#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"

class SDAutoUnlockVKXManager;

namespace envelope {

inline constexpr std::uint32_t encryptedVersion = 2;

// Nothing without a session key for that device.
std::optional<SDAutoUnlockSessionWrapper> encrypted(const SDAutoUnlockSessionWrapper& plain,
                                                    const std::string& deviceID, SDAutoUnlockVKXManager& keys);

struct Opened {
    SDAutoUnlockSessionWrapper plain;
    bool wasEncrypted = false;
};

// Reads what has come over BLE, and decrypts it if need be. The error is of SFAutoUnlockErrorDomain (191 or 198) when
// it cannot be decrypted, and a POSIX one when the bytes are no envelope.
Result<Opened> readFromBLE(ByteView data, const Uuid& senderBluetoothID, SDAutoUnlockVKXManager& keys);

}  // namespace envelope
