#pragma once

#include "platform/values/Bytes.h"

inline constexpr std::size_t sha256Size = 32;

enum class HashMode {
    sha256 = 0,
    legacy = 1,  // the SHA-1 digest of the SHA-1 digest
};

Bytes SDHashFromData(ByteView data, HashMode mode = HashMode::sha256);
Bytes SDHashFromString(std::string_view text, HashMode mode = HashMode::sha256);

// A combined hash is what peers send: base64 SHA-256 digests, joined by commas.
std::string combinedHashOf(const std::vector<std::string>& texts);
// The digests in it, in their order. What is no digest is left out.
std::vector<Bytes> digestsInCombinedHash(std::string_view combinedHash);
