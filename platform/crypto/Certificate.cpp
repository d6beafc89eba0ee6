/*
 * Wraps OpenSSL's certificates in a counted reference, reads and writes them, and checks a chain
 * against one anchor. OpenSSL keeps its errors in a queue for each thread. Where a failed call is
 * an ordinary answer, as in the yes-or-no questions and at the end of a PEM text, the code clears
 * that queue.
 */
#include "platform/crypto/Certificate.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "platform/crypto/OpenSsl.h"

namespace {

Date dateOf(const ASN1_TIME* time) {
    tm fields{};
    if (ASN1_TIME_to_tm(time, &fields) != 1) return {};
    // Certificate times are in UTC, hence `timegm` and not `mktime`.
    return {static_cast<double>(timegm(&fields))};
}

// Questions whose answer is "no" leave errors behind, which a later call would take for its own.
bool answered(int answer) {
    ERR_clear_error();
    // OpenSSL may also return negative numbers for errors, and these count as no.
    return answer == 1;
}

}  // namespace

Certificate::Certificate(X509* owned) : certificate_(owned, X509_free) {}

Result<Certificate> Certificate::fromDer(ByteView der) {
    const unsigned char* next = der.data();
    Certificate certificate(d2i_X509(nullptr, &next, static_cast<long>(der.size())));
    // `d2i_X509` moves `next` past what it has read, so bytes left over after the certificate make
    // the whole input fail.
    if (!certificate.native() || next != der.data() + der.size()) return openssl::failure("certificate");
    return certificate;
}

Result<Certificate> Certificate::fromPem(std::string_view pem) { return TRY(chainFromPem(pem)).front(); }

Certificate Certificate::sharing(X509* native) {
    // The new value gives back one reference when it goes, so it takes one of its own; the caller
    // keeps theirs.
    X509_up_ref(native);
    return Certificate(native);
}

Bytes Certificate::der() const { return openssl::encoded(native(), i2d_X509); }

std::string Certificate::pem() const {
    return openssl::written([this](BIO* out) { return PEM_write_bio_X509(out, native()); });
}

std::optional<std::string> Certificate::commonName() const {
    const X509_NAME* subject = X509_get_subject_name(native());
    const int index = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    // Searching on from the first match finds a second common name, which would make the answer
    // ambiguous.
    if (index < 0 || X509_NAME_get_index_by_NID(subject, NID_commonName, index) >= 0) return {};
    unsigned char* text = nullptr;
    const int size = ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
    if (size < 0) return {};
    std::string name(text, text + size);
    OPENSSL_free(text);
    return name;
}

Date Certificate::notBefore() const { return dateOf(X509_get0_notBefore(native())); }

Date Certificate::notAfter() const { return dateOf(X509_get0_notAfter(native())); }

std::string Certificate::serialNumber() const {
    const auto number = openssl::own(ASN1_INTEGER_to_BN(X509_get0_serialNumber(native()), nullptr), BN_free);
    char* digits = BN_bn2hex(number.get());
    std::string text = digits;
    OPENSSL_free(digits);
    return text;
}

Bytes Certificate::publicKey() const { return openssl::encoded(X509_get_X509_PUBKEY(native()), i2d_X509_PUBKEY); }

bool Certificate::belongsTo(const PrivateKey& key) const {
    return answered(X509_check_private_key(native(), key.native()));
}

// The 1 asks for the signature to be checked as well, not just the names compared.
bool Certificate::isSelfSigned() const { return answered(X509_self_signed(native(), 1)); }

bool Certificate::namesHost(const std::string& nameOrAddress) const {
    // A host name is no valid address and gives an error here, which counts as no; then the names
    // are tried.
    return answered(X509_check_ip_asc(native(), nameOrAddress.c_str(), 0)) ||
           answered(X509_check_host(native(), nameOrAddress.c_str(), nameOrAddress.size(), 0, nullptr));
}

bool Certificate::operator==(const Certificate& other) const { return X509_cmp(native(), other.native()) == 0; }

Result<CertificateChain> chainFromPem(std::string_view pem) {
    const auto text = openssl::reading(pem);
    CertificateChain chain;
    while (const auto next =
               openssl::own(PEM_read_bio_X509(text.get(), nullptr, openssl::noPassword, nullptr), X509_free))
        chain.push_back(Certificate::sharing(next.get()));
    // Reading stops with this reason when no further block begins. Any other means a damaged
    // block, and the text is refused even if good certificates came before it.
    if (chain.empty() || ERR_GET_REASON(ERR_peek_last_error()) != PEM_R_NO_START_LINE)
        return openssl::failure("certificate");
    ERR_clear_error();
    return chain;
}

Result<void> verifyChain(const CertificateChain& chain, const Certificate& anchor, Date at) {
    if (chain.empty()) return Error{std::string(trustErrorDomain), X509_V_ERR_UNSPECIFIED, "no certificate"};
    const auto anchors = openssl::own(X509_STORE_new(), X509_STORE_free);
    X509_STORE_add_cert(anchors.get(), anchor.native());
    // Pushing takes no reference, so only the list is freed here; the certificates stay with
    // `chain`.
    const auto offered = openssl::own(
        sk_X509_new_null(), +[](STACK_OF(X509) * list) { sk_X509_free(list); });
    for (const Certificate& certificate : chain) sk_X509_push(offered.get(), certificate.native());

    const auto check = openssl::own(X509_STORE_CTX_new(), X509_STORE_CTX_free);
    CHECK(X509_STORE_CTX_init(check.get(), anchors.get(), chain.front().native(), offered.get()) == 1);
    // Validity is judged at `at`, not by the system's clock.
    X509_STORE_CTX_set_time(check.get(), 0, static_cast<time_t>(at.since1970));
    if (answered(X509_verify_cert(check.get()))) return {};
    const int code = X509_STORE_CTX_get_error(check.get());
    return Error{std::string(trustErrorDomain), code, X509_verify_cert_error_string(code)};
}
