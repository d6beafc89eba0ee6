#pragma once

#include "platform/crypto/Certificate.h"

// What a new certificate says.
struct CertificateTerms {
    std::string commonName;
    Date notBefore, notAfter;
    std::vector<std::string> hosts;  // names or addresses, for a server

    // Begins a day before `now`, for the sake of clocks that are behind.
    static CertificateTerms lasting(std::string commonName, Date now, double days);
};

// A signing request (PKCS #10) for the key, in PEM.
std::string makeSigningRequest(const PrivateKey& key, const std::string& commonName);

// Issues certificates: a root, or an intermediate below one. A value; for any thread.
struct CertificateAuthority {
    SigningIdentity identity;  // a root's chain is its own certificate: the anchor

    static CertificateAuthority root(const CertificateTerms& terms);
    CertificateAuthority intermediate(const CertificateTerms& terms) const;

    const Certificate& certificate() const { return identity.certificate(); }

    // A new key, with its certificate and the intermediate ones up to the root.
    SigningIdentity issueIdentity(const CertificateTerms& terms) const;
    // For the key of a signing request whose signature holds. Nothing else is taken from the request.
    Result<Certificate> issue(std::string_view requestPem, const CertificateTerms& terms) const;
};
