#pragma once

#include "platform/crypto/SecureBytes.h"

// Ciphers for where every byte counts. Keys are 32 bytes long.
namespace ciphers {

// AES-256-GCM in place, with a nonce of any size and only the first byte of the tag. Opening changes the bytes also
// when it fails.
std::uint8_t sealWithShortTag(ByteView key, ByteView nonce, ByteView authenticated, MutableByteView bytes);
bool openWithShortTag(ByteView key, ByteView nonce, ByteView authenticated, MutableByteView bytes, std::uint8_t tag);

// The AES key wrap of RFC 3394, which adds 8 bytes. Nothing: the size is none that it takes, or the check has failed.
std::optional<SecureBytes> wrapKey(ByteView wrappingKey, ByteView key);
std::optional<SecureBytes> unwrapKey(ByteView wrappingKey, ByteView wrapped);

}  // namespace ciphers
