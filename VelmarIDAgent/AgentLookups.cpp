#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/AccountMetrics.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr Duration lookupWaitMax = 15s;

Result<SDVelmarIDVerifiedIdentity> identityOf(const Result<SFVelmarIDPersonInfo>& person,
                                              const std::string& emailOrPhone) {
    if (!person) {
        account_log.fault("### FindPerson failed with error %@", person.error());
        return person.error();
    }
    if (person->accountIdentifier.empty()) {
        account_log.fault("### No account identifier in person info object");
        return SFVelmarIDError(velmarIDStatus::noAccountIdentifier);
    }
    return SDVelmarIDVerifiedIdentity{person->accountIdentifier, emailOrPhone};
}

}  // namespace

void SDVelmarIDAgent::personInfoWithEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                                 PersonLookups::Completion completion) {
    const Snapshot state = snapshot();
    lookups_->start(
        {emailOrPhone, state.velmarID, state.dbManager, queue ? queue : dispatchQueue_, std::move(completion)});
}

void SDVelmarIDAgent::queryVerifiedIdentityForEmailOrPhone(const std::string& emailOrPhone,
                                                           std::shared_ptr<Queue> queue,
                                                           IdentityCompletion completion) {
    if (!completion) return;
    personInfoWithEmailOrPhone(emailOrPhone, std::move(queue),
                               [emailOrPhone, completion](const Result<SFVelmarIDPersonInfo>& person) {
                                   completion(identityOf(person, emailOrPhone));
                               });
}

void SDVelmarIDAgent::verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                                      IdentityCompletion completion) {
    if (!completion) return;
    queryVerifiedIdentityForEmailOrPhone(
        emailOrPhone, std::move(queue), [emailOrPhone, completion](const Result<SDVelmarIDVerifiedIdentity>& identity) {
            account_log.info("Verified identity for %@: %@", emailOrPhone,
                             identity ? identity->accountIdentifier : "(null)");
            logUnexpectedEvent(UnexpectedEvent::identityLookup, "");
            completion(identity);
        });
}

std::optional<SDVelmarIDVerifiedIdentity> SDVelmarIDAgent::verifiedIdentityForEmailOrPhone(
    const std::string& emailOrPhone) {
    // Shared, since the answer may come after we have given up.
    const auto found = std::make_shared<std::optional<SDVelmarIDVerifiedIdentity>>();
    const Semaphore answered;
    verifiedIdentityForEmailOrPhone(emailOrPhone, Program::current().makeQueue("identity lookup"),
                                    [found, answered](const Result<SDVelmarIDVerifiedIdentity>& identity) {
                                        if (identity)
                                            *found = *identity;
                                        else
                                            account_log.error("### identity lookup failed with error=%@",
                                                              identity.error());
                                        answered.signal();
                                    });
    if (answered.wait(lookupWaitMax)) return *found;
    account_log.warning("account identity wait timed out");
    return {};
}

Result<SDVelmarIDVerifiedIdentity> SDVelmarIDAgent::verifiedIdentityForCertificateChain(
    const CertificateChain& chain, const std::string& emailOrPhone) {
    if (chain.empty() || emailOrPhone.empty()) return SFStatusError(kSFStatusParameter);
    TRY(SFVelmarIDVerifyCertificateChainSync(chain));
    const std::string commonName = TRY(SFVelmarIDCommonNameForCertificate(chain.front()));
    return SDVelmarIDVerifiedIdentity{commonName, emailOrPhone};
}
