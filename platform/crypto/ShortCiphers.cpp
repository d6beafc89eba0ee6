/*
 * Encrypts short messages in place with AES-GCM and wraps keys with AES. Each pair of opposite
 * operations shares one helper that takes the direction. The GCM helper returns an open context,
 * on which the caller still has to fetch or check the tag; the key wrap is complete within its
 * helper, as its check is part of the wrapped bytes.
 */
#include "platform/crypto/ShortCiphers.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include "platform/crypto/Ciphers.h"
#include "platform/crypto/OpenSsl.h"

namespace ciphers {
namespace {

constexpr int decrypting = 0, encrypting = 1;

auto runShortGcm(int direction, ByteView key, ByteView nonce, ByteView authenticated, MutableByteView bytes) {
    auto context = openssl::own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_CIPHER_CTX* gcm = context.get();
    int written = 0;
    // The order is essential. The cipher is chosen first, without a key, so that the nonce's
    // length can be set before the nonce is read. The authenticated data follows, marked as such
    // by the null output, and only then the message, which is overwritten where it lies.
    CHECK(key.size() == keySize && EVP_CipherInit_ex(gcm, EVP_aes_256_gcm(), nullptr, nullptr, nullptr, direction) &&
          EVP_CIPHER_CTX_ctrl(gcm, EVP_CTRL_GCM_SET_IVLEN, nonce.size(), nullptr) == 1 &&
          EVP_CipherInit_ex(gcm, nullptr, nullptr, key.data(), nonce.data(), direction) &&
          EVP_CipherUpdate(gcm, nullptr, &written, authenticated.data(), authenticated.size()) &&
          EVP_CipherUpdate(gcm, bytes.data(), &written, bytes.data(), bytes.size()));
    return context;
}

std::optional<SecureBytes> runKeyWrap(int direction, ByteView wrappingKey, ByteView input) {
    constexpr std::size_t block = 8, inputSizeMax = 1024;
    // The wrap works on blocks of 8 bytes and needs at least two of them. Sizes in range that are
    // no multiple of 8 are left to the library to refuse.
    if (input.size() < 2 * block || input.size() > inputSizeMax) return {};
    const auto context = openssl::own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // The null initial value selects the default one of the standard, which unwrapping checks for.
    CHECK(wrappingKey.size() == keySize &&
          EVP_CipherInit_ex(context.get(), EVP_aes_256_wrap(), nullptr, wrappingKey.data(), nullptr, direction));
    // Has room for either direction. A key of 32 bytes wraps to 40; unwrapping those 40 gets a
    // buffer of 48 and writes 32, so the output is cut to what was written.
    SecureBytes output(input.size() + block);
    int written = 0;
    if (EVP_CipherUpdate(context.get(), output.data(), &written, input.data(), input.size()) != 1 || written <= 0) {
        ERR_clear_error();
        return {};
    }
    output.resize(written);
    return output;
}

}  // namespace

std::uint8_t sealWithShortTag(ByteView key, ByteView nonce, ByteView authenticated, MutableByteView bytes) {
    const auto context = runShortGcm(encrypting, key, nonce, authenticated, bytes);
    std::uint8_t tag = 0;
    int written = 0;
    // The final step computes the tag, so it comes before the tag is fetched. It writes no message
    // bytes in GCM, and `tag` only lends it an address.
    CHECK(EVP_CipherFinal_ex(context.get(), &tag, &written) == 1 &&
          EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, 1, &tag) == 1);
    return tag;
}

bool openWithShortTag(ByteView key, ByteView nonce, ByteView authenticated, MutableByteView bytes, std::uint8_t tag) {
    const auto context = runShortGcm(decrypting, key, nonce, authenticated, bytes);
    int written = 0;
    // The one byte must be set before the final step, which compares just as much of the tag as it
    // was given. `tag` is the function's own copy, so a pointer to it may be handed over.
    const bool authentic = EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, 1, &tag) == 1 &&
                           EVP_CipherFinal_ex(context.get(), &tag, &written) == 1;
    if (!authentic) ERR_clear_error();
    return authentic;
}

std::optional<SecureBytes> wrapKey(ByteView wrappingKey, ByteView key) {
    return runKeyWrap(encrypting, wrappingKey, key);
}

std::optional<SecureBytes> unwrapKey(ByteView wrappingKey, ByteView wrapped) {
    return runKeyWrap(decrypting, wrappingKey, wrapped);
}

}  // namespace ciphers
