/*
 * Checks names, passphrases and keys, and derives a key with PBKDF2, with the name as salt, so one
 * passphrase gives different keys under different names.
 */
#include "platform/wifi/NetworkKey.h"

#include <algorithm>

#include "platform/crypto/KeyedDigest.h"

namespace {
constexpr std::size_t networkKeySize = 32;
constexpr int networkKeyRounds = 4096;
}  // namespace

bool isWiFiNetworkName(std::string_view name) { return !name.empty() && name.size() <= kWiFiNameSizeMax; }

bool isWiFiPassphrase(std::string_view passphrase) {
    // Bytes from 0x80 up fail whether char is signed or not: they lie below the space or above the
    // tilde.
    return passphrase.size() >= 8 && passphrase.size() <= 63 &&
           std::ranges::all_of(passphrase, [](char each) { return each >= ' ' && each <= '~'; });
}

// The length is tested first, two characters for each byte.
bool isWiFiKey(std::string_view key) { return key.size() == 2 * networkKeySize && fromHex(key); }

Result<std::string> WPAHashPSK(std::string_view name, std::string_view passphrase) {
    if (!isWiFiNetworkName(name)) return statusError(kWiFiParamErr, "a network's name has 1 to 32 bytes");
    if (!isWiFiPassphrase(passphrase)) return statusError(kWiFiParamErr, std::string(kWiFiPassphraseRule));
    return toHex(pbkdf2Sha1(asBytes(passphrase), asBytes(name), networkKeyRounds, networkKeySize));
}
