#include "platform/keystore/SigningKey.h"

#include "platform/crypto/Ciphers.h"
#include "platform/queues/Random.h"

namespace vkx {
namespace {

constexpr std::uint8_t format = 1;
constexpr std::size_t identifierOffset = 1 + wordSize, identifierSize = 16;
constexpr std::size_t bodySize = identifierOffset + identifierSize + ciphers::keySize;
constexpr std::size_t plainSize = bodySize + ciphers::signatureSize;
constexpr std::size_t countersignedSize = plainSize + ciphers::signatureSize;

SecureBytes derivePrivateKey(ByteView bagSecret, ByteView key) {
    return ciphers::deriveKey(bagSecret, "vkx signing key", key.subspan(identifierOffset, identifierSize));
}

SecureBytes ownStatement(ByteView key) { return joined({asBytes("vkx own key"), key.first(bodySize)}); }

SecureBytes trustStatement(ByteView key) { return joined({asBytes("vkx trusted key"), key.first(bodySize)}); }

}  // namespace

SigningKey SigningKey::create(ByteView bagSecret, std::int32_t keyClass, Random& random) {
    SecureBytes bytes{format};
    appendWord(bytes, keyClass);
    append(bytes, random.bytes(identifierSize));
    const SecureBytes privateKey = derivePrivateKey(bagSecret, bytes);
    append(bytes, ciphers::signingPublicKey(privateKey));
    append(bytes, ciphers::sign(privateKey, ownStatement(bytes)));
    return SigningKey(std::move(bytes));
}

std::optional<SigningKey> SigningKey::parse(ByteView bytes) {
    if ((bytes.size() != plainSize && bytes.size() != countersignedSize) || bytes[0] != format) return {};
    const SigningKey key(secureCopy(bytes));
    const ByteView signature = bytes.subspan(bodySize, ciphers::signatureSize);
    return ciphers::verify(key.publicKey(), ownStatement(bytes), signature) ? std::optional(key) : std::nullopt;
}

ByteView SigningKey::publicKey() const { return bytes().first(bodySize).last(ciphers::keySize); }

std::optional<SecureBytes> SigningKey::privateKeyIn(ByteView bagSecret) const {
    SecureBytes privateKey = derivePrivateKey(bagSecret, bytes_);
    if (!ciphers::equalInConstantTime(ciphers::signingPublicKey(privateKey), publicKey())) return {};
    return privateKey;
}

SigningKey SigningKey::countersigned(ByteView signerPrivateKey) const {
    return SigningKey(joined({bytes().first(plainSize), ciphers::sign(signerPrivateKey, trustStatement(bytes_))}));
}

bool SigningKey::isCountersignedBy(const SigningKey& signer) const {
    return bytes_.size() == countersignedSize &&
           ciphers::verify(signer.publicKey(), trustStatement(bytes_), bytes().subspan(plainSize));
}

}  // namespace vkx
