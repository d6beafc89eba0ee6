#pragma once

#include "platform/crypto/SecureBytes.h"

class Random;

namespace vkx {

// A long-term key as it is handed out and sent to peers. It holds nothing secret:
//
//   format (1) | class (4) | identifier (16) | public key (32) | own signature (64) | [countersignature (64)]
//
// The private key is derived from its bag's secret and the identifier whenever it is needed, so it exists in that bag
// only, and throw-away keys take no room. The class is a label.
class SigningKey {
public:
    static SigningKey create(ByteView bagSecret, std::int32_t keyClass, Random& random);
    static std::optional<SigningKey> parse(ByteView bytes);  // nothing when it is damaged

    ByteView bytes() const { return bytes_; }
    ByteView publicKey() const;
    std::optional<SecureBytes> privateKeyIn(ByteView bagSecret) const;  // nothing: a key of another bag

    // A countersignature says that the signer's device trusts this key. A new one replaces the old.
    SigningKey countersigned(ByteView signerPrivateKey) const;
    bool isCountersignedBy(const SigningKey& signer) const;

private:
    explicit SigningKey(SecureBytes bytes) : bytes_(std::move(bytes)) {}

    SecureBytes bytes_;
};

}  // namespace vkx
