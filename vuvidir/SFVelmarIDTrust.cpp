#include "vuvidir/SFVelmarIDTrust.h"

#include "platform/keys/crypto/SignedData.h"
#include "platform/settings/AccountServerBag.h"
#include "platform/values/PropertyList.h"

namespace {

Result<Certificate> accountAnchor() {
    const auto pem = AccountServerBag().anchorPem();
    if (!pem) return SFStatusError(kSFStatusNotPrepared);
    const auto anchor = Certificate::fromPem(*pem);
    return anchor ? anchor : SFStatusError(kSFStatusNotPrepared).withUnderlying(anchor.error());
}

Date now() { return Device::current().engine.wallTime(); }

}  // namespace

Result<void> SFVelmarIDVerifyCertificateChainSync(const CertificateChain& chain) {
    const Error error = verifyChain(chain, TRY(accountAnchor()), now()).error();
    return error ? SFStatusError(velmarIDStatus::notTrusted).withUnderlying(error) : Error();
}

Result<std::string> SFVelmarIDCommonNameForCertificate(const Certificate& certificate) {
    if (auto name = certificate.commonName()) return std::move(*name);
    return SFStatusError(kSFStatusNotFound);
}

Result<Dictionary> SFVelmarIDParseValidationRecordData(ByteView data) {
    const Result<SignedData> record = verifySignedData(data, TRY(accountAnchor()), now());
    if (!record) return SFStatusError(velmarIDStatus::notTrusted).withUnderlying(record.error());
    // Every account's own certificate leads to the anchor too, and must not vouch for addresses.
    if (record->signer.commonName() != SFVelmarIDRecordSignerName) return SFStatusError(velmarIDStatus::notTrusted);
    return plist::readDictionary(record->content);
}
