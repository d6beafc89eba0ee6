#pragma once

#include "platform/crypto/SecureBytes.h"

Bytes hmacSha256(ByteView key, ByteView message);  // 32 bytes

// PBKDF2 over HMAC-SHA1, as Wi-Fi derives its keys.
SecureBytes pbkdf2Sha1(ByteView passphrase, ByteView salt, int rounds, std::size_t size);
