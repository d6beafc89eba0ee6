/*
 * Runs data through OpenSSL contexts that the constructors key once: the cipher changes each piece
 * in place, and the MAC gathers pieces until the tag is taken. A failing OpenSSL call goes to
 * CHECK, not back to the caller.
 */
#include "platform/crypto/StreamCiphers.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>

#include "platform/crypto/OpenSsl.h"

Aes256Ctr::Aes256Ctr(ByteView key) : context_(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
    constexpr std::uint8_t zero[16] = {};
    CHECK(context_ && key.size() == 32 &&
          EVP_EncryptInit_ex(context_.get(), EVP_aes_256_ctr(), nullptr, key.data(), zero) == 1);
}

void Aes256Ctr::apply(Bytes& piece) {
    // CTR mode pads nothing, so as many bytes come out as go in. The key stream goes on where the
    // last piece ended, hence pieces must come in message order.
    int written = 0;
    CHECK(EVP_EncryptUpdate(context_.get(), piece.data(), &written, piece.data(), piece.size()) == 1);
}

HmacSha256::HmacSha256(ByteView key)
    : context_(EVP_MAC_CTX_new(openssl::own(EVP_MAC_fetch(nullptr, "HMAC", nullptr), EVP_MAC_free).get()),
               EVP_MAC_CTX_free) {
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                     OSSL_PARAM_construct_end()};
    CHECK(context_ && EVP_MAC_init(context_.get(), key.data(), key.size(), parameters) == 1);
}

void HmacSha256::add(ByteView data) { CHECK(EVP_MAC_update(context_.get(), data.data(), data.size()) == 1); }

Bytes HmacSha256::finish() {
    Bytes tag(size);
    std::size_t written = 0;
    CHECK(EVP_MAC_final(context_.get(), tag.data(), &written, tag.size()) == 1);
    return tag;
}
