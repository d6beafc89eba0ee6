#pragma once

#include "platform/crypto/PrivateKey.h"

struct x509_st;

// An X.509 certificate. A value that never changes and is cheap to copy; for any thread.
class Certificate {
public:
    static Result<Certificate> fromDer(ByteView der);
    static Result<Certificate> fromPem(std::string_view pem);  // the first one in the text
    static Certificate sharing(x509_st* native);

    Bytes der() const;
    std::string pem() const;

    std::optional<std::string> commonName() const;  // nothing unless the subject has exactly one
    Date notBefore() const;
    Date notAfter() const;
    std::string serialNumber() const;  // hexadecimal, upper case
    Bytes publicKey() const;           // DER (SubjectPublicKeyInfo)

    bool belongsTo(const PrivateKey& key) const;
    bool isSelfSigned() const;
    bool namesHost(const std::string& nameOrAddress) const;

    bool operator==(const Certificate& other) const;
    x509_st* native() const { return certificate_.get(); }

private:
    explicit Certificate(x509_st* owned);

    std::shared_ptr<x509_st> certificate_;
};

// The leaf first, then the intermediate certificates, each followed by its issuer.
using CertificateChain = std::vector<Certificate>;

Result<CertificateChain> chainFromPem(std::string_view pem);  // at least one certificate

inline constexpr std::string_view trustErrorDomain = "CertificateTrust";  // the codes are OpenSSL's X509_V_ERR

// Whether the chain leads to this anchor, with all its certificates valid at that time, which is the device's wall
// time. No other anchor counts, in particular none of the system's.
Result<void> verifyChain(const CertificateChain& chain, const Certificate& anchor, Date at);

// What one proves who one is with.
struct SigningIdentity {
    PrivateKey key;
    CertificateChain chain;  // never empty; without the anchor

    const Certificate& certificate() const { return chain.front(); }
    bool operator==(const SigningIdentity&) const = default;

    // A throw-away identity that proves nothing, valid for a year.
    static SigningIdentity selfSigned(const std::string& commonName, Date now);
};
