// What proves a person's account: certificates and validation records of peers, the account server's answers, and what
// it signs.
#include "VelmarIDAgent/ServerAnswers.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/crypto/SignedData.h"
#include "platform/values/Json.h"
#include "tests/fuzz/Readers.h"

namespace {

const Date now{800'000'000};
// The signer is made with now, which therefore has to be initialised first, and so declared above
// it.
const SigningIdentity signer = SigningIdentity::selfSigned("com.velmar.krds.velmarid.a", now);

void readCertificate(ByteView bytes) {
    const Result<Certificate> certificate = Certificate::fromDer(bytes);
    if (!certificate) return;
    static_cast<void>(certificate->commonName());
    static_cast<void>(certificate->notBefore());
    static_cast<void>(certificate->notAfter());
    static_cast<void>(certificate->serialNumber());
    static_cast<void>(certificate->namesHost("example.com"));
    static_cast<void>(certificate->belongsTo(signer.key));
    // The result is ignored, because the example is the signer's own certificate and may pass,
    // while altered ones may not.
    static_cast<void>(verifyChain({*certificate}, signer.certificate(), now));
    // A certificate that was read once must be readable again from its own encoding.
    CHECK(Certificate::fromDer(certificate->der()));
}

void readChain(ByteView bytes) {
    // Text without a certificate has to be an error, not an empty chain, so that callers may take
    // the first element.
    if (const Result<CertificateChain> chain = chainFromPem(asText(bytes))) CHECK(!chain->empty());
}

void readSignedData(ByteView bytes) {
    // The key has signed nothing but the example, so whatever else the input holds, accepted data
    // must have exactly its signer and content.
    if (const Result<SignedData> data = verifySignedData(bytes, signer.certificate(), now))
        CHECK(data->signer == signer.certificate() && asText(data->content) == "content");
}

void readSigningRequest(ByteView bytes) {
    // Made once, since a new root for each input would cost a key generation every time.
    static const CertificateAuthority authority = CertificateAuthority::root(CertificateTerms::lasting("a", now, 9));
    if (const auto issued = authority.issue(asText(bytes), CertificateTerms::lasting("b", now, 1)))
        CHECK(issued->commonName() == "b");
}

void readAnswer(ByteView bytes) {
    const Result<Dictionary> answer = json::readDictionary(asText(bytes));
    if (!answer) return;
    // Every answer goes to all four parsers, whichever request it would belong to, because a
    // server may send the wrong kind. What a parser accepts must then be readable by all the
    // functions that use the fields.
    for (const auto parse :
         {parseCreateCertificateAnswer, parseFetchCertificateAnswer, parseGetMyInfoAnswer, parseFindPersonAnswer})
        if (const auto info = parse(*answer, now)) {
            static_cast<void>(certificateStatusName(certificateStatusIn(*info)));
            static_cast<void>(SFVelmarIDContactInfoWithDictionary(*info));
            static_cast<void>(SFVelmarIDPersonInfo::withDictionary(*info));
        }
    // With the status 200 the error, if there is one, has to come from the answer's own fields.
    static_cast<void>(errorOfAnswer(200, *answer));
}

}  // namespace

std::vector<Reader> readers() {
    const char* person =
        R"({"responseCode": 0, "matches": [{"certCn": "a", "altQsId": "b", "certStatus": "Issued", "value": "c"}]})";
    const char* own = R"({"altQsId": "a", "delay": 1000, "certificate": {"certificateToken": "b", "status": "pending",
        "expiryDate": 1e12}, "elbon": "YQ==", "validatedEmails": ["c"], "msUntilNextCheck": 1e9})";
    // The certificate, the chain and the signed data come from the signer itself, so the fuzzer
    // starts with input that gets past the signature checks, which it could hardly produce by
    // changing bytes.
    return {{readCertificate, {signer.certificate().der()}},
            {readChain, {toBytes(signer.certificate().pem())}},
            {readSignedData, {signData(asBytes("content"), signer)}},
            {readSigningRequest, {toBytes(makeSigningRequest(signer.key, "a"))}},
            {readAnswer, {toBytes(person), toBytes(own)}}};
}
