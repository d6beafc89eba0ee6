#include "platform/crypto/Ciphers.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>

#include <utility>

#include "platform/crypto/OpenSsl.h"

using openssl::own;

namespace ciphers {
namespace {

constexpr std::size_t tagSize = 16;
constexpr std::uint8_t fixedNonce[12] = {};

auto privateKeyOf(int algorithm, ByteView bytes) {
    auto key = own(EVP_PKEY_new_raw_private_key(algorithm, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free);
    CHECK(key != nullptr);
    return key;
}

auto publicKeyOf(int algorithm, ByteView bytes) {
    return own(EVP_PKEY_new_raw_public_key(algorithm, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free);
}

SecureBytes publicHalf(int algorithm, ByteView privateKey) {
    SecureBytes bytes(keySize);
    std::size_t size = bytes.size();
    CHECK(EVP_PKEY_get_raw_public_key(privateKeyOf(algorithm, privateKey).get(), bytes.data(), &size) == 1);
    return bytes;
}

// Leaves no reason for a refusal in the thread's list of errors, where a TLS stream would take it for its own.
bool accepted(bool outcome) {
    if (!outcome) ERR_clear_error();
    return outcome;
}

// It is only read, and must point somewhere even when empty.
OSSL_PARAM octets(const char* name, ByteView bytes) {
    const std::uint8_t* data = bytes.empty() ? fixedNonce : bytes.data();
    return OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(data), bytes.size());
}

enum class Direction { decrypt, encrypt };

auto runGcm(Direction direction, ByteView key, ByteView input, MutableByteView output) {
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    auto context = own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int written = 0;
    CHECK(key.size() == keySize && EVP_CipherInit_ex(context.get(), cipher, nullptr, key.data(), fixedNonce,
                                                     direction == Direction::encrypt) == 1);
    CHECK(input.empty() || EVP_CipherUpdate(context.get(), output.data(), &written, input.data(), input.size()) == 1);
    return context;
}

}  // namespace

SecureBytes signingPublicKey(ByteView privateKey) { return publicHalf(EVP_PKEY_ED25519, privateKey); }

SecureBytes sign(ByteView privateKey, ByteView message) {
    const auto key = privateKeyOf(EVP_PKEY_ED25519, privateKey);
    const auto context = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    SecureBytes signature(signatureSize);
    std::size_t size = signature.size();
    CHECK(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
          EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) == 1);
    return signature;
}

bool verify(ByteView publicKey, ByteView message, ByteView signature) {
    const auto key = publicKeyOf(EVP_PKEY_ED25519, publicKey);
    const auto context = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return accepted(
        key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
        EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(), message.size()) == 1);
}

SecureBytes agreementPublicKey(ByteView privateKey) { return publicHalf(EVP_PKEY_X25519, privateKey); }

std::optional<SecureBytes> agree(ByteView privateKey, ByteView publicKey) {
    const auto ours = privateKeyOf(EVP_PKEY_X25519, privateKey);
    const auto theirs = publicKeyOf(EVP_PKEY_X25519, publicKey);
    const auto context = own(EVP_PKEY_CTX_new(ours.get(), nullptr), EVP_PKEY_CTX_free);
    SecureBytes shared(keySize);
    std::size_t size = shared.size();
    const bool agreed = theirs && EVP_PKEY_derive_init(context.get()) == 1 &&
                        EVP_PKEY_derive_set_peer(context.get(), theirs.get()) == 1 &&
                        EVP_PKEY_derive(context.get(), shared.data(), &size) == 1;
    return accepted(agreed) ? std::optional(shared) : std::nullopt;
}

SecureBytes deriveKey(ByteView secret, std::string_view purpose, ByteView context) {
    static EVP_KDF* const algorithm = EVP_KDF_fetch(nullptr, "HKDF", nullptr);  // finding it costs more than using it
    const auto hkdf = own(EVP_KDF_CTX_new(algorithm), EVP_KDF_CTX_free);
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
                                     octets(OSSL_KDF_PARAM_KEY, secret), octets(OSSL_KDF_PARAM_SALT, context),
                                     octets(OSSL_KDF_PARAM_INFO, asBytes(purpose)), OSSL_PARAM_construct_end()};
    SecureBytes key(keySize);
    CHECK(hkdf && EVP_KDF_derive(hkdf.get(), key.data(), key.size(), parameters) == 1);
    return key;
}

std::optional<SecureBytes> stretch(ByteView passcode, ByteView salt, std::uint32_t iterations) {
    if (iterations == 0 || !std::in_range<int>(iterations) || !std::in_range<int>(passcode.size())) return {};
    SecureBytes key(keySize);
    const bool stretched = PKCS5_PBKDF2_HMAC(asText(passcode).data(), passcode.size(), salt.data(), salt.size(),
                                             iterations, EVP_sha256(), key.size(), key.data()) == 1;
    return accepted(stretched) ? std::optional(key) : std::nullopt;
}

SecureBytes sealOnce(ByteView key, ByteView message) {
    SecureBytes sealed(message.size() + tagSize);
    const auto context = runGcm(Direction::encrypt, key, message, sealed);
    std::uint8_t* tag = sealed.data() + message.size();
    int written = 0;
    CHECK(EVP_CipherFinal_ex(context.get(), tag, &written) == 1 &&
          EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tagSize, tag) == 1);
    return sealed;
}

std::optional<SecureBytes> unseal(ByteView key, ByteView sealed) {
    if (sealed.size() < tagSize) return {};
    SecureBytes message(sealed.size() - tagSize), tag = secureCopy(sealed.last(tagSize));
    const auto context = runGcm(Direction::decrypt, key, sealed.first(message.size()), message);
    int written = 0;
    const bool authentic = EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()) == 1 &&
                           EVP_CipherFinal_ex(context.get(), tag.data(), &written) == 1;
    return accepted(authentic) ? std::optional(message) : std::nullopt;
}

bool equalInConstantTime(ByteView a, ByteView b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace ciphers
