/*
 * Computes SHA-256, SHA-1 and MD5, each in one call, through a shared helper.
 */
#include "platform/crypto/Digest.h"

#include <openssl/evp.h>

#include "platform/values/Check.h"

namespace {

Bytes digest(ByteView data, const EVP_MD* kind) {
    // The algorithm itself tells the size, and OpenSSL writes that many bytes without being told
    // the room.
    Bytes result(EVP_MD_get_size(kind));
    CHECK(EVP_Digest(data.data(), data.size(), result.data(), nullptr, kind, nullptr) == 1);
    return result;
}

}  // namespace

Bytes sha256(ByteView data) { return digest(data, EVP_sha256()); }

Bytes sha1(ByteView data) { return digest(data, EVP_sha1()); }

Bytes md5(ByteView data) { return digest(data, EVP_md5()); }
