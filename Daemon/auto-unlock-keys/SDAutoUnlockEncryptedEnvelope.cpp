#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"

namespace envelope {
namespace {

Result<SDAutoUnlockSessionWrapper> decodeWrapper(ByteView data) {
    if (auto wrapper = proto::decode<SDAutoUnlockSessionWrapper>(data)) return *wrapper;
    return posixError(posix::badMessage, "Failed to deserialize wrapper data");
}

}  // namespace

std::optional<SDAutoUnlockSessionWrapper> encrypted(const SDAutoUnlockSessionWrapper& plain,
                                                    const std::string& deviceID, SDAutoUnlockVKXManager& keys) {
    const auto sealed = keys.cipher.encryptMessageData(plain.data(), deviceID);
    if (!sealed) return std::nullopt;
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.version = encryptedVersion;
    wrapper.encryptedPayload = sealed->ciphertext;
    wrapper.authTag = sealed->tag;
    wrapper.nonce = sealed->nonce;
    return wrapper;
}

Result<Opened> readFromBLE(ByteView data, const Uuid& senderBluetoothID, SDAutoUnlockVKXManager& keys) {
    const SDAutoUnlockSessionWrapper outer = TRY(decodeWrapper(data));
    if (!outer.encryptedPayload.has()) return Opened{outer};
    const SecureBytes plaintext =
        TRY(keys.cipher.decryptMessage({outer.encryptedPayload.value(), outer.authTag.value(), outer.nonce.value()},
                                       senderBluetoothID, MessageCipher::CachedDevices::yes));
    const SDAutoUnlockSessionWrapper inner = TRY(decodeWrapper(plaintext));
    return Opened{.plain = inner, .wasEncrypted = true};
}

}  // namespace envelope
