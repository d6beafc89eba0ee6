/*
 * Hashes data piece by piece in one OpenSSL context: the constructor starts it, `add` feeds it and
 * `finish` closes it, after which nothing more may be added. Where the pieces are cut makes no
 * difference to the digest.
 */
#include "platform/crypto/Sha256.h"

#include <openssl/evp.h>

#include "platform/values/Check.h"

Sha256::Sha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    CHECK(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256::add(ByteView data) { CHECK(EVP_DigestUpdate(context_.get(), data.data(), data.size()) == 1); }

Bytes Sha256::finish() {
    Bytes digest(32);
    CHECK(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
    return digest;
}
