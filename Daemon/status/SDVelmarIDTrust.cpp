#include "Daemon/status/SDVelmarIDTrust.h"

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/Certificates.h"
#include "platform/queues/Program.h"

namespace {

Result<void> authenticate(const CertificateChain& chain, const SDVelmarIDVerifiedIdentity& identity,
                          std::string_view check) {
    if (const Error error = SFVelmarIDVerifyCertificateChainSync(chain).error()) {
        account_log.error("%{public}s failed with err=%d", check, error.code);
        return error;
    }
    if (TRY(SFVelmarIDCommonNameForCertificate(chain.front())) == identity.accountIdentifier) return {};
    account_log.error("Account identifier check failed");
    return SFStatusError(velmarIDStatus::accountIdentifierMismatch);
}

}  // namespace

void SDVelmarIDAuthenticateCertificateChain(CertificateChain chain, std::optional<SDVelmarIDVerifiedIdentity> identity,
                                            const std::shared_ptr<Queue>& queue,
                                            std::function<void(bool trusted, std::int64_t status)> completion) {
    if (!completion) return;
    if (chain.empty() || !identity) return completion(false, kSFStatusParameter);
    Task check = [chain = std::move(chain), identity = std::move(*identity), completion = std::move(completion)] {
        const Error error = authenticate(chain, identity, "SFVelmarIDVerifyCertificateChain").error();
        completion(!error, error.code);
    };
    queue ? queue->async(std::move(check)) : Program::current().background(std::move(check));
}

Result<void> SDVelmarIDAuthenticateCertificateChainSync(const CertificateChain& chain,
                                                        const std::optional<SDVelmarIDVerifiedIdentity>& identity) {
    if (chain.empty() || !identity) return SFStatusError(kSFStatusParameter);
    return authenticate(chain, *identity, "SFVelmarIDVerifyCertificateChainSync");
}

SigningIdentity SDTrustChainForIdentity(const SigningIdentity& identity) {
    SigningIdentity shown{identity.key, {identity.certificate()}};
    for (const Certificate& issuer : SDCertificateChainForIdentity(identity, 1))
        if (!issuer.isSelfSigned()) shown.chain.push_back(issuer);
    return shown;
}
