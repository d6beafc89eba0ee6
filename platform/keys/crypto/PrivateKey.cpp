#include "platform/keys/crypto/PrivateKey.h"

#include <openssl/pem.h>

#include "platform/keys/crypto/OpenSsl.h"

PrivateKey::PrivateKey(EVP_PKEY* owned) : key_(owned, EVP_PKEY_free) { CHECK(owned); }

PrivateKey PrivateKey::generate() { return PrivateKey(EVP_EC_gen("P-256")); }

Result<PrivateKey> PrivateKey::fromDer(ByteView der) {
    const unsigned char* next = der.data();
    EVP_PKEY* key = d2i_AutoPrivateKey(nullptr, &next, static_cast<long>(der.size()));
    if (!key) return openssl::failure("private key");
    return PrivateKey(key);
}

Result<PrivateKey> PrivateKey::fromPem(std::string_view pem) {
    EVP_PKEY* key = PEM_read_bio_PrivateKey(openssl::reading(pem).get(), nullptr, openssl::noPassword, nullptr);
    if (!key) return openssl::failure("private key");
    return PrivateKey(key);
}

Bytes PrivateKey::der() const { return openssl::encoded(native(), i2d_PrivateKey); }

std::string PrivateKey::pem() const {
    return openssl::written(
        [this](BIO* out) { return PEM_write_bio_PrivateKey(out, native(), nullptr, nullptr, 0, nullptr, nullptr); });
}

Bytes PrivateKey::publicKey() const { return openssl::encoded(native(), i2d_PUBKEY); }
