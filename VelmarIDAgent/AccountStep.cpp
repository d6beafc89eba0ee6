#include "VelmarIDAgent/AccountStep.h"

#include <algorithm>

#include "Daemon/status/AccountLog.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

Result<CertificateChain> chainOf(const SFVelmarIDIdentity& identity) {
    const auto certificate = identity.copyCertificate(), intermediate = identity.copyIntermediateCertificate();
    if (!certificate) return SFStatusError(velmarIDStatus::noCertificate);
    if (!intermediate) return SFStatusError(velmarIDStatus::noIntermediateCertificate);
    return CertificateChain{*certificate, *intermediate};
}

AccountStep stepAfterChainCheck(const SFVelmarIDIdentity& identity) {
    const Result<CertificateChain> chain = chainOf(identity);
    const Error error = chain ? SFVelmarIDVerifyCertificateChainSync(*chain).error() : chain.error();
    if (!error) {
        account_log.info("Certificate chain for %@ is trusted", identity.velmarID);
        account_log.info("Agent state: all good.");
        return AccountStep::none;
    }
    account_log.error("### Invalid certificate chain for %@, error %d", identity.velmarID, error.code);

    // A missing anchor, an item that cannot be read just now or a clock that is behind is no reason to destroy a key.
    const auto liesAhead = [now = Device::current().engine.wallTime()](const Certificate& certificate) {
        return certificate.notBefore() > now;
    };
    const bool isFinal = error.code == velmarIDStatus::notTrusted && std::ranges::none_of(*chain, liesAhead);
    return isFinal ? AccountStep::replaceIdentity : AccountStep::wait;
}

}  // namespace

bool needsIdentity(const SFVelmarIDAccount& account) {
    return !account.identity || account.identity->isInvalid() || account.identity->needsRenewal();
}

AccountStep nextStep(const SFVelmarIDAccount& account) {
    const auto& identity = account.identity;
    if (needsIdentity(account)) {
        account_log.info(identity ? "Identity is invalid or needs renewal" : "Account doesn't have an identity object");
        return AccountStep::requestIdentity;
    }
    const auto& record = account.validationRecord;
    if (!record || record->needsUpdate() || record->isInvalid()) {
        account_log.info(record ? "Validation Record needs update or is invalid"
                                : "Account doesn't have a validation record");
        return AccountStep::requestInfo;
    }
    if (record->altQSID.empty() || !identity->accountIdentifier.ends_with(record->altQSID)) {
        account_log.error("### Certificate account identifier does not match altQSID in the validation record");
        return AccountStep::startOver;
    }
    if (const Error error = SFVelmarIDParseValidationRecordData(record->data).error()) {
        account_log.error("### SFVelmarIDParseValidationRecordData failed with error %d", error.code);
        return AccountStep::requestInfo;
    }
    account_log.info("Validation record for %@ is valid", identity->velmarID);
    return stepAfterChainCheck(*identity);
}
