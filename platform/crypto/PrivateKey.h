#pragma once

#include <memory>

#include "platform/values/Result.h"

struct evp_pkey_st;

// A key pair. A value that never changes and is cheap to copy; for any thread.
class PrivateKey {
public:
    static PrivateKey generate();  // on the curve P-256
    static Result<PrivateKey> fromDer(ByteView der);
    static Result<PrivateKey> fromPem(std::string_view pem);

    // These two are the secret in the clear: seal it before it is stored.
    Bytes der() const;
    std::string pem() const;

    Bytes publicKey() const;  // DER (SubjectPublicKeyInfo), as Certificate::publicKey() gives it
    // The secret that this key and the owner of that public key both arrive at (ECDH).
    Result<Bytes> agree(ByteView otherPublicKey) const;

    bool operator==(const PrivateKey& other) const { return publicKey() == other.publicKey(); }
    evp_pkey_st* native() const { return key_.get(); }

private:
    explicit PrivateKey(evp_pkey_st* owned);

    std::shared_ptr<evp_pkey_st> key_;
};
