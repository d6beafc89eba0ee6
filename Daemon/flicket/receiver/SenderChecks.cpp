#include "Daemon/flicket/receiver/SenderChecks.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::int64_t accountMismatch = 201238;

// The account that the chain proves.
Result<std::string> accountOfChain(const CertificateChain& chain) {
    const auto provider = Program::current().find<PeerIdentityProvider>();
    if (!provider) return SFStatusError(kSFStatusNotPrepared);
    TRY(provider->verifyCertificateChain(chain));
    if (const auto commonName = chain.front().commonName()) return *commonName;
    return SFStatusError(kSFStatusNotFound);
}

}  // namespace

// A peer must not be able to make the main queue wait for the account server.
std::optional<std::string> SenderChecks::resolveContact(SFNode* node) const {
    return validateRecordAndCacheInfoForPerson(recordData, clientTrust, node, IdentityLookup::skipped);
}

bool SenderChecks::senderIsTrusted(const std::string& emailOrPhone) const {
    const auto chain = copyCertificateChainFromTrust(clientTrust);
    if (!chain) return false;
    const auto identity = SDStatusMonitor::sharedMonitor()->verifiedIdentityForVelmarID(emailOrPhone);
    if (!identity) {
        flicket_log.error("SDFlicketConnection::senderIsTrusted userIdentity is NULL");
        return false;
    }
    const Result<std::string> account = accountOfChain(*chain);
    if (account && *account == identity->accountIdentifier) return true;
    flicket_log.error("SDFlicketConnection::SDVelmarIDAuthenticateCertificateChainSync failed %@",
                      account ? statusError(accountMismatch) : account.error());
    return false;
}

bool SenderChecks::senderIsBlocked() const {
    ValidatedHashes hashes;
    validateRecordAndCacheIdentity(recordData, clientTrust, "", hashes);
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto contact = monitor->contactForEmailHash(hashes.email, hashes.phone);
    return contact && monitor->contactIsBlocked(*contact);
}

bool SenderChecks::senderIsMe() const {
    if (clientTrust.empty()) return false;
    const Result<std::string> account = accountOfChain(clientTrust);
    if (!account) {
        flicket_log.error(
            "SDFlicketConnection: client cert chain not trusted. SFVelmarIDVerifyCertificateChainSync failed with "
            "err=%d",
            account.error().code);
        return false;
    }
    const auto identity = SDStatusMonitor::sharedMonitor()->copyMyVelmarIDSecIdentity();
    if (!identity) {
        flicket_log.error("SDFlicketConnection: copyMyVelmarIDSecIdentity returned NULL");
        return false;
    }
    const std::string myAccount = identity->certificate().commonName().value_or("");
    if (myAccount.empty()) flicket_log.error("SDFlicketConnection: myAccountIdentifier is an empty string");
    return !myAccount.empty() && myAccount == *account;
}
