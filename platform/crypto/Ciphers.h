#pragma once

#include "platform/crypto/SecureBytes.h"

// The cryptography of the key store. All private, public and symmetric keys are 32 bytes long.
namespace ciphers {

inline constexpr std::size_t keySize = 32, signatureSize = 64;

// Ed25519
SecureBytes signingPublicKey(ByteView privateKey);
SecureBytes sign(ByteView privateKey, ByteView message);
bool verify(ByteView publicKey, ByteView message, ByteView signature);

// X25519. Nothing for a public key that is none, or that would fix the result.
SecureBytes agreementPublicKey(ByteView privateKey);
std::optional<SecureBytes> agree(ByteView privateKey, ByteView publicKey);

// HKDF and PBKDF2, both over HMAC-SHA256. Stretching gives nothing for a count that it cannot run.
SecureBytes deriveKey(ByteView secret, std::string_view purpose, ByteView context);
std::optional<SecureBytes> stretch(ByteView passcode, ByteView salt, std::uint32_t iterations);

// AES-256-GCM with a fixed nonce: a key may seal one message only.
SecureBytes sealOnce(ByteView key, ByteView message);
std::optional<SecureBytes> unseal(ByteView key, ByteView sealed);

// HKDF over HMAC-SHA512.
SecureBytes deriveKeySha512(ByteView secret, ByteView salt, ByteView info);

// ChaCha20-Poly1305 without associated data. Opening gives nothing for a nonce or a tag of another length.
inline constexpr std::size_t nonceSize = 12, tagSize = 16;
struct Sealed {
    Bytes ciphertext, tag, nonce;
};
Sealed seal(ByteView key, ByteView nonce, ByteView message);
std::optional<SecureBytes> open(ByteView key, const Sealed& sealed);

bool equalInConstantTime(ByteView a, ByteView b);

}  // namespace ciphers
