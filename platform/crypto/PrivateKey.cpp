/*
 * Generates, reads and writes key pairs and derives shared secrets from them. Each way to a new
 * key ends in the private constructor, which takes ownership of the OpenSSL object and insists
 * that there is one, so the two readers turn a null into an error beforehand. Copies share that
 * object.
 */
#include "platform/crypto/PrivateKey.h"

#include <openssl/pem.h>

#include "platform/crypto/OpenSsl.h"

PrivateKey::PrivateKey(EVP_PKEY* owned) : key_(owned, EVP_PKEY_free) { CHECK(owned); }

PrivateKey PrivateKey::generate() { return PrivateKey(EVP_EC_gen("P-256")); }

Result<PrivateKey> PrivateKey::fromDer(ByteView der) {
    // The reader moves the pointer it is given past what it has read, hence a variable of its own.
    const unsigned char* next = der.data();
    EVP_PKEY* key = d2i_AutoPrivateKey(nullptr, &next, static_cast<long>(der.size()));
    if (!key) return openssl::failure("private key");
    return PrivateKey(key);
}

Result<PrivateKey> PrivateKey::fromPem(std::string_view pem) {
    // An encrypted key fails here, as `noPassword` supplies nothing to open it with.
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

Result<Bytes> PrivateKey::agree(ByteView otherPublicKey) const {
    const unsigned char* start = otherPublicKey.data();
    const auto other = openssl::own(d2i_PUBKEY(nullptr, &start, std::ssize(otherPublicKey)), EVP_PKEY_free);
    const auto context = openssl::own(EVP_PKEY_CTX_new(native(), nullptr), EVP_PKEY_CTX_free);
    // This is an upper bound, not the length of the secret: for P-256 it is 72, the largest size
    // of a signature. The derivation puts the true length into `size`, 32 in this case, and the
    // buffer is cut to it afterwards.
    std::size_t size = EVP_PKEY_get_size(native());
    Bytes secret(size);
    if (!other || !context || EVP_PKEY_derive_init(context.get()) != 1 ||
        EVP_PKEY_derive_set_peer(context.get(), other.get()) != 1 ||
        EVP_PKEY_derive(context.get(), secret.data(), &size) != 1)
        return openssl::failure("key agreement");
    secret.resize(size);
    return secret;
}
