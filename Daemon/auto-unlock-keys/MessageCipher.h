#pragma once

#include "platform/crypto/Ciphers.h"
#include "platform/values/Result.h"
#include "platform/values/Uuid.h"

class AutoUnlockPeers;
class UnlockSecrets;

// Encrypts what passes over Bluetooth, with the session key for the device at the other end. For any queue of the
// daemon.
class MessageCipher {
public:
    using DeviceID = std::string;
    enum class CachedDevices { no, yes };

    MessageCipher(const AutoUnlockPeers& peers, UnlockSecrets& secrets) : peers_(peers), secrets_(secrets) {}

    std::optional<ciphers::Sealed> encryptMessageData(ByteView message, const DeviceID& deviceID);
    // The sender is one of the devices that have this Bluetooth identifier. Errors are SDAutoUnlockKeyErrors.
    Result<SecureBytes> decryptMessage(const ciphers::Sealed& sealed, const Uuid& bluetoothID,
                                       CachedDevices cachedDevices);

private:
    std::optional<SecureBytes> decryptWithKeyOfAny(const ciphers::Sealed& sealed, std::vector<DeviceID> candidates);

    const AutoUnlockPeers& peers_;
    UnlockSecrets& secrets_;
};
