/*
 * Turns raw bytes into OpenSSL objects and runs signatures, key agreement, key derivation and
 * authenticated encryption on them. Failures go two ways: what the caller must get right is held
 * by CHECK, while input that may come from elsewhere, such as a public key, a signature or a
 * sealed message, yields false or nothing by way of `accepted`. Both ciphers share one path:
 * `runCipher` handles key, nonce and data, then `encryptInto` or `decrypted` finishes the context
 * and deals with the tag.
 */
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

// Serves as the nonce of `sealOnce` and `unseal`, and also lends its address to `octets`.
constexpr std::uint8_t fixedNonce[nonceSize] = {};

auto privateKeyOf(int algorithm, ByteView bytes) {
    auto key = own(EVP_PKEY_new_raw_private_key(algorithm, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free);
    CHECK(key != nullptr);
    return key;
}

// Null when the bytes are no such key. Unlike `privateKeyOf` it leaves that to the caller, because
// a public key may come from somebody else.
auto publicKeyOf(int algorithm, ByteView bytes) {
    return own(EVP_PKEY_new_raw_public_key(algorithm, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free);
}

// `size` goes in as the room available and comes back as the length written; both algorithms used
// here have public keys of 32 bytes. The temporary key lives until the call is over.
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
    // The size passed on stays 0 for empty bytes, so nothing of the nonce is read.
    const std::uint8_t* data = bytes.empty() ? fixedNonce : bytes.data();
    return OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(data), bytes.size());
}

enum class Direction { decrypt, encrypt };

// Finding an algorithm costs more than using it.
const EVP_CIPHER* gcm() {
    // Initialised once, even when several threads arrive together, and kept until the process
    // ends, so callers must not free it.
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    return cipher;
}

const EVP_CIPHER* chaCha() {
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "ChaCha20-Poly1305", nullptr);
    return cipher;
}

// Returns the context unfinished: the tag must still be fetched or checked. `output` needs room
// for as many bytes as `input` has, since neither cipher pads.
auto runCipher(const EVP_CIPHER* cipher, Direction direction, ByteView key, ByteView nonce, ByteView input,
               MutableByteView output) {
    auto context = own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int written = 0;
    // OpenSSL gets bare pointers and would read 32 and 12 bytes whatever the views hold, so their
    // sizes are checked before it is called.
    CHECK(key.size() == keySize && nonce.size() == nonceSize);
    CHECK(EVP_CipherInit_ex(context.get(), cipher, nullptr, key.data(), nonce.data(),
                            direction == Direction::encrypt) == 1);
    // Empty input skips the update, because an empty view may hold a null pointer, and OpenSSL
    // takes a null output to mean associated data.
    CHECK(input.empty() || EVP_CipherUpdate(context.get(), output.data(), &written, input.data(), input.size()) == 1);
    return context;
}

void encryptInto(const EVP_CIPHER* cipher, ByteView key, ByteView nonce, ByteView message, MutableByteView ciphertext,
                 MutableByteView tag) {
    const auto context = runCipher(cipher, Direction::encrypt, key, nonce, message, ciphertext);
    int written = 0;
    // The tag exists only after the final step, so the order matters. That step writes no bytes
    // for these ciphers; `tag` merely gives it a valid address.
    CHECK(EVP_CipherFinal_ex(context.get(), tag.data(), &written) == 1 &&
          EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, tag.data()) == 1);
}

std::optional<SecureBytes> decrypted(const EVP_CIPHER* cipher, ByteView key, ByteView nonce, ByteView ciphertext,
                                     ByteView givenTag) {
    // OpenSSL would compare only as much of the tag as it is given.
    if (nonce.size() != nonceSize || givenTag.size() != tagSize) return {};
    // The message is filled before the tag has been judged, so it may leave this function only
    // once `authentic` is true. The tag is copied because the calls below take a pointer that is
    // not const.
    SecureBytes message(ciphertext.size()), tag = secureCopy(givenTag);
    const auto context = runCipher(cipher, Direction::decrypt, key, nonce, ciphertext, message);
    int written = 0;
    // The expected tag must be set before the final step, which does the comparing.
    const bool authentic = EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, tagSize, tag.data()) == 1 &&
                           EVP_CipherFinal_ex(context.get(), tag.data(), &written) == 1;
    return accepted(authentic) ? std::optional(message) : std::nullopt;
}

// `digest` is taken by value because the parameter needs a mutable string, which has to live until
// the derivation is done.
SecureBytes runHkdf(std::string digest, ByteView secret, ByteView salt, ByteView info) {
    static EVP_KDF* const algorithm = EVP_KDF_fetch(nullptr, "HKDF", nullptr);
    const auto hkdf = own(EVP_KDF_CTX_new(algorithm), EVP_KDF_CTX_free);
    // A length of 0 lets OpenSSL measure the name itself. No mode is given, so HKDF both extracts
    // and expands.
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest.data(), 0),
                                     octets(OSSL_KDF_PARAM_KEY, secret), octets(OSSL_KDF_PARAM_SALT, salt),
                                     octets(OSSL_KDF_PARAM_INFO, info), OSSL_PARAM_construct_end()};
    SecureBytes key(keySize);
    CHECK(hkdf && EVP_KDF_derive(hkdf.get(), key.data(), key.size(), parameters) == 1);
    return key;
}

}  // namespace

SecureBytes signingPublicKey(ByteView privateKey) { return publicHalf(EVP_PKEY_ED25519, privateKey); }

SecureBytes sign(ByteView privateKey, ByteView message) {
    const auto key = privateKeyOf(EVP_PKEY_ED25519, privateKey);
    const auto context = own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    SecureBytes signature(signatureSize);
    std::size_t size = signature.size();
    // Ed25519 hashes internally, hence no digest is named, and it needs the whole message in a
    // single call.
    CHECK(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
          EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) == 1);
    return signature;
}

// A malformed public key gives false, just as a wrong signature does.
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
    // The order is fixed: the peer can be set only after the initialisation, and a null `theirs`
    // ends the chain before it would be used.
    const bool agreed = theirs && EVP_PKEY_derive_init(context.get()) == 1 &&
                        EVP_PKEY_derive_set_peer(context.get(), theirs.get()) == 1 &&
                        EVP_PKEY_derive(context.get(), shared.data(), &size) == 1;
    return accepted(agreed) ? std::optional(shared) : std::nullopt;
}

// `context` becomes the salt and `purpose` the info, in the opposite order of the parameters here.
// Swapping them would change the derived keys, and with them what stored files can be opened with.
SecureBytes deriveKey(ByteView secret, std::string_view purpose, ByteView context) {
    return runHkdf("SHA256", secret, context, asBytes(purpose));
}

SecureBytes deriveKeySha512(ByteView secret, ByteView salt, ByteView info) {
    return runHkdf("SHA512", secret, salt, info);
}

std::optional<SecureBytes> stretch(ByteView passcode, ByteView salt, std::uint32_t iterations) {
    // OpenSSL takes these numbers as int. A count of 3,000,000,000 fits 32 unsigned bits but would
    // turn negative there, so it is refused.
    if (iterations == 0 || !std::in_range<int>(iterations) || !std::in_range<int>(passcode.size())) return {};
    SecureBytes key(keySize);
    const bool stretched = PKCS5_PBKDF2_HMAC(asText(passcode).data(), passcode.size(), salt.data(), salt.size(),
                                             iterations, EVP_sha256(), key.size(), key.data()) == 1;
    return accepted(stretched) ? std::optional(key) : std::nullopt;
}

// The tag follows the ciphertext: a message of 16 bytes gives 32. The encryption gets all of
// `sealed` as its output but fills only the first part, leaving the last 16 bytes for the tag.
SecureBytes sealOnce(ByteView key, ByteView message) {
    SecureBytes sealed(message.size() + tagSize);
    encryptInto(gcm(), key, fixedNonce, message, sealed, MutableByteView(sealed).last(tagSize));
    return sealed;
}

std::optional<SecureBytes> unseal(ByteView key, ByteView sealed) {
    // Without this the subtraction below would wrap around. Exactly 16 bytes pass, as the sealed
    // form of an empty message.
    if (sealed.size() < tagSize) return {};
    return decrypted(gcm(), key, fixedNonce, sealed.first(sealed.size() - tagSize), sealed.last(tagSize));
}

// The nonce travels with the result, so `open` needs only the key besides. The caller must pick a
// nonce not yet used with this key; one of another length fails the CHECK in `runCipher`.
Sealed seal(ByteView key, ByteView nonce, ByteView message) {
    Sealed sealed{Bytes(message.size()), Bytes(tagSize), Bytes(nonce.begin(), nonce.end())};
    encryptInto(chaCha(), key, nonce, message, sealed.ciphertext, sealed.tag);
    return sealed;
}

std::optional<SecureBytes> open(ByteView key, const Sealed& sealed) {
    return decrypted(chaCha(), key, sealed.nonce, sealed.ciphertext, sealed.tag);
}

// Only the contents are compared in constant time: different lengths return at once.
bool equalInConstantTime(ByteView a, ByteView b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace ciphers
