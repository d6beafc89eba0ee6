#include "vuvidir/SFVelmarIDTrust.h"

#include "platform/accounts/AccountServerBag.h"
#include "platform/crypto/SignedData.h"
#include "platform/values/PropertyList.h"

namespace {

Result<Certificate> accountAnchor() {
    const auto anchor = Certificate::fromPem(AccountServerBag().server().anchorPem);
    return anchor ? anchor : SFStatusError(kSFStatusNotPrepared).withUnderlying(anchor.error());
}

}  // namespace

Result<void> SFVelmarIDVerifyCertificateChainSync(const CertificateChain& chain) {
    const Error error = verifyChain(chain, TRY(accountAnchor()), Device::current().engine.wallTime()).error();
    return error ? SFStatusError(velmarIDStatus::notTrusted).withUnderlying(error) : Error();
}

Result<std::string> SFVelmarIDCommonNameForCertificate(const Certificate& certificate) {
    if (auto name = certificate.commonName()) return std::move(*name);
    return SFStatusError(kSFStatusNotFound);
}

Result<Dictionary> SFVelmarIDParseValidationRecordData(ByteView data) {
    const Result<SignedData> record = verifySignedData(data, TRY(accountAnchor()), Device::current().engine.wallTime());
    if (!record) return SFStatusError(velmarIDStatus::notTrusted).withUnderlying(record.error());
    // Every account's own certificate leads to the anchor too, and must not vouch for addresses.
    if (record->signer.commonName() != SFVelmarIDRecordSignerName) return SFStatusError(velmarIDStatus::notTrusted);
    return plist::readDictionary(record->content);
}
