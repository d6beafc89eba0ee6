/*
 * Computes HMAC-SHA256 and PBKDF2 in single calls to OpenSSL, with CHECK on the outcome.
 */
#include "platform/crypto/KeyedDigest.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include "platform/values/Check.h"

Bytes hmacSha256(ByteView key, ByteView message) {
    Bytes digest(32);
    const void* keyData = key.empty() ? "" : asText(key).data();  // a null key would mean "the one before"
    CHECK(HMAC(EVP_sha256(), keyData, key.size(), message.data(), message.size(), digest.data(), nullptr) != nullptr);
    return digest;
}

// `size` decides only how far the output runs: the first 20 bytes are the same whether 20 or 32
// are asked for.
SecureBytes pbkdf2Sha1(ByteView passphrase, ByteView salt, int rounds, std::size_t size) {
    SecureBytes key(size);
    CHECK(PKCS5_PBKDF2_HMAC_SHA1(asText(passphrase).data(), passphrase.size(), salt.data(), salt.size(), rounds, size,
                                 key.data()) == 1);
    return key;
}
