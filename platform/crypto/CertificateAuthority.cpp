/*
 * Makes keys, certificates and signing requests with OpenSSL. Each certificate is built by
 * `certify`, which fills in the fields, adds the extensions for its role and signs last. New
 * identities get a fresh key and a chain through `newSelfSigned` or `newBelow`; `issue` instead
 * takes the public key from a request, so the private one stays with whoever asked, and it gives
 * back a certificate without a chain.
 */
#include "platform/crypto/CertificateAuthority.h"

#include <arpa/inet.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "platform/crypto/OpenSsl.h"
#include "platform/values/Text.h"

namespace {

constexpr double secondsPerDay = 86400;
constexpr double throwAwayDays = 365;
constexpr int serialNumberBits = 127;

enum class Role { authority, leaf };

// Given as UTF8String, the name is not held to the 64 characters that account names can exceed.
void setCommonName(X509_NAME* name, const std::string& given) {
    const std::string text = toUtf8(toCodePoints(given));  // the library cannot encode a name that is no UTF-8
    CHECK(X509_NAME_add_entry_by_NID(name, NID_commonName, V_ASN1_UTF8STRING, asBytes(text).data(),
                                     static_cast<int>(text.size()), -1, 0) == 1);
}

void addExtension(X509* certificate, X509* issuer, int kind, const std::string& value) {
    // The context tells the library which certificates to look into: "hash" is made from the
    // subject's key, and "keyid" is taken from the issuer's key identifier.
    X509V3_CTX context{};
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    const auto extension =
        openssl::own(X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()), X509_EXTENSION_free);
    CHECK(extension && X509_add_ext(certificate, extension.get(), -1) == 1);
}

// For `localhost` and `::1` this gives "DNS:localhost,IP:::1". An address has to be marked as one,
// since verifiers compare addresses and names separately.
std::string alternativeNames(const std::vector<std::string>& hosts) {
    std::string names;
    for (const std::string& host : hosts) {
        in6_addr ignored;
        const bool isAddress =
            inet_pton(AF_INET, host.c_str(), &ignored) == 1 || inet_pton(AF_INET6, host.c_str(), &ignored) == 1;
        names += (names.empty() ? "" : ",") + std::string(isAddress ? "IP:" : "DNS:") + host;
    }
    return names;
}

// Without an issuer the certificate names itself.
Certificate certify(EVP_PKEY* subjectKey, const CertificateTerms& terms, Role role, const PrivateKey& signer,
                    X509* issuer = nullptr) {
    const auto owned = openssl::own(X509_new(), X509_free);
    X509* certificate = owned.get();
    if (!issuer) issuer = certificate;

    const auto serial = openssl::own(BN_new(), BN_free);
    // The top bit is set, so the number is never 0 and has exactly 127 bits: 16 bytes as a
    // positive number, within the 20 that RFC 5280 allows.
    CHECK(BN_rand(serial.get(), serialNumberBits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) == 1);
    BN_to_ASN1_INTEGER(serial.get(), X509_get_serialNumber(certificate));
    X509_set_version(certificate, X509_VERSION_3);
    // The subject comes before the issuer, as a self-signed certificate copies its own subject
    // below.
    setCommonName(X509_get_subject_name(certificate), terms.commonName);
    X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
    ASN1_TIME_set(X509_getm_notBefore(certificate), static_cast<time_t>(terms.notBefore.since1970));
    ASN1_TIME_set(X509_getm_notAfter(certificate), static_cast<time_t>(terms.notAfter.since1970));
    // Must precede the subject key identifier, which is a hash of this key.
    X509_set_pubkey(certificate, subjectKey);

    const bool issues = role == Role::authority;
    // Without CA:TRUE and keyCertSign, verifiers do not accept a leaf as the issuer of another
    // certificate.
    addExtension(certificate, issuer, NID_basic_constraints, issues ? "critical,CA:TRUE" : "critical,CA:FALSE");
    addExtension(certificate, issuer, NID_key_usage,
                 issues ? "critical,digitalSignature,keyCertSign" : "critical,digitalSignature");
    addExtension(certificate, issuer, NID_subject_key_identifier, "hash");
    if (issuer != certificate) addExtension(certificate, issuer, NID_authority_key_identifier, "keyid");
    if (!terms.hosts.empty()) addExtension(certificate, issuer, NID_subject_alt_name, alternativeNames(terms.hosts));
    // The signature covers all the fields above, so nothing may change after it.
    CHECK(X509_sign(certificate, signer.native(), EVP_sha256()) > 0);
    return Certificate::sharing(certificate);
}

SigningIdentity newSelfSigned(const CertificateTerms& terms, Role role) {
    const PrivateKey key = PrivateKey::generate();
    return {key, {certify(key.native(), terms, role, key)}};
}

SigningIdentity newBelow(const SigningIdentity& issuer, const CertificateTerms& terms, Role role) {
    const PrivateKey key = PrivateKey::generate();
    CertificateChain chain{certify(key.native(), terms, role, issuer.key, issuer.certificate().native())};
    for (const Certificate& above : issuer.chain)
        if (!above.isSelfSigned()) chain.push_back(above);
    return {key, std::move(chain)};
}

}  // namespace

CertificateTerms CertificateTerms::lasting(std::string commonName, Date now, double days) {
    // With 365 days the certificate is valid for 366 in all: from 86,400 seconds before `now` to
    // 31,536,000 after it.
    return {std::move(commonName), now.plusSeconds(-secondsPerDay), now.plusSeconds(days * secondsPerDay)};
}

SigningIdentity SigningIdentity::selfSigned(const std::string& commonName, Date now) {
    return newSelfSigned(CertificateTerms::lasting(commonName, now, throwAwayDays), Role::leaf);
}

std::string makeSigningRequest(const PrivateKey& key, const std::string& commonName) {
    const auto request = openssl::own(X509_REQ_new(), X509_REQ_free);
    setCommonName(X509_REQ_get_subject_name(request.get()), commonName);
    X509_REQ_set_pubkey(request.get(), key.native());
    // Signing with the key itself proves that the sender holds its private half, which `issue`
    // checks.
    CHECK(X509_REQ_sign(request.get(), key.native(), EVP_sha256()) > 0);
    return openssl::written([&](BIO* out) { return PEM_write_bio_X509_REQ(out, request.get()); });
}

CertificateAuthority CertificateAuthority::root(const CertificateTerms& terms) {
    return {newSelfSigned(terms, Role::authority)};
}

CertificateAuthority CertificateAuthority::intermediate(const CertificateTerms& terms) const {
    return {newBelow(identity, terms, Role::authority)};
}

SigningIdentity CertificateAuthority::issueIdentity(const CertificateTerms& terms) const {
    return newBelow(identity, terms, Role::leaf);
}

Result<Certificate> CertificateAuthority::issue(std::string_view requestPem, const CertificateTerms& terms) const {
    const auto request =
        openssl::own(PEM_read_bio_X509_REQ(openssl::reading(requestPem).get(), nullptr, openssl::noPassword, nullptr),
                     X509_REQ_free);
    // The key belongs to `request`, which therefore has to live until `certify` has used it.
    EVP_PKEY* key = request ? X509_REQ_get0_pubkey(request.get()) : nullptr;
    if (!key || X509_REQ_verify(request.get(), key) != 1) return openssl::failure("signing request");
    return certify(key, terms, Role::leaf, identity.key, certificate().native());
}
