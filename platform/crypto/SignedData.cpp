#include "platform/crypto/SignedData.h"

#include <openssl/cms.h>
#include <openssl/pkcs7.h>

#include "platform/crypto/OpenSsl.h"

namespace {

constexpr std::size_t messageSizeMax = 64 << 10;

// The library works through every digest and every signer that a message lists, at a cost that grows with the square
// of their number, before it has judged anything. Only its older reader lets us count them.
bool hasOneDigestAndOneSigner(ByteView der) {
    const unsigned char* next = der.data();
    const auto message = openssl::own(d2i_PKCS7(nullptr, &next, std::ssize(der)), PKCS7_free);
    const PKCS7_SIGNED* body = message && PKCS7_type_is_signed(message.get()) ? message->d.sign : nullptr;
    return body && sk_X509_ALGOR_num(body->md_algs) == 1 && sk_PKCS7_SIGNER_INFO_num(body->signer_info) == 1;
}

// Takes the list over, and gives up the certificates in it as `release` does.
CertificateChain certificatesIn(STACK_OF(X509) * list, void (*release)(X509*)) {
    CertificateChain certificates;
    for (int index = 0; index < sk_X509_num(list); ++index)
        certificates.push_back(Certificate::sharing(sk_X509_value(list, index)));
    sk_X509_pop_free(list, release);
    return certificates;
}

}  // namespace

Bytes signData(ByteView content, const SigningIdentity& signer) {
    constexpr unsigned flags = CMS_BINARY | CMS_NOATTR | CMS_PARTIAL;
    const auto message = openssl::own(
        CMS_sign(signer.certificate().native(), signer.key.native(), nullptr, nullptr, flags), CMS_ContentInfo_free);
    CHECK(message != nullptr);
    for (const Certificate& issuer : std::span(signer.chain).subspan(1))
        CHECK(CMS_add1_cert(message.get(), issuer.native()) == 1);
    CHECK(CMS_final(message.get(), openssl::reading(asText(content)).get(), nullptr, flags) == 1);
    return openssl::encoded(message.get(), i2d_CMS_ContentInfo);
}

Result<SignedData> verifySignedData(ByteView der, const Certificate& anchor, Date at) {
    if (der.size() > messageSizeMax || !hasOneDigestAndOneSigner(der)) return openssl::failure("signed data");
    const unsigned char* next = der.data();
    const auto message = openssl::own(d2i_CMS_ContentInfo(nullptr, &next, std::ssize(der)), CMS_ContentInfo_free);
    if (!message) return openssl::failure("signed data");

    // The library checks the signature; the signer's chain is judged below, by the rules that hold for all chains.
    bool holds = false;
    const std::string content = openssl::written([&](BIO* out) {
        holds = CMS_verify(message.get(), nullptr, nullptr, nullptr, out, CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) == 1;
        return 1;
    });
    if (!holds) return openssl::failure("signed data");

    CertificateChain chain = certificatesIn(CMS_get0_signers(message.get()), [](X509*) {});
    for (const Certificate& offered : certificatesIn(CMS_get1_certs(message.get()), X509_free))
        chain.push_back(offered);
    TRY(verifyChain(chain, anchor, at));
    return SignedData{toBytes(content), chain.front()};
}
