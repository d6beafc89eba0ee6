#include "Daemon/flicket/peers/PeerValidation.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/AskWorker.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr std::string_view unexpectedEventName = "com.velmar.sharing.VXAUnexpectedEvent";
constexpr int noIdentityFromChainEvent = 4;

struct RecordsQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.records-queue");
};

std::shared_ptr<PeerIdentityProvider> identityProvider() { return Program::current().find<PeerIdentityProvider>(); }

std::optional<Dictionary> parseRecord(ByteView recordData, std::string_view realName) {
    if (recordData.empty()) {
        flicket_log.debug("Validation record data for %@ is nil", realName);
        return {};
    }
    auto record = SDStatusMonitor::sharedMonitor()->velmarIDValidateRecord(recordData);
    if (!record) flicket_log.error("Validation record for %@ is nil", realName);
    return record;
}

// An address may be somebody else's by then.
bool hasExpired(const Dictionary& record) {
    const auto seconds = record.get(recordKey::validDuration, std::int64_t{0});
    const Date* start = record.find<Date>(recordKey::validAsOf);
    return start && seconds > 0 &&
           Program::current().engine.wallTime().secondsSince(*start) > static_cast<double>(seconds);
}

// A record is no secret: only the certificate of the same account shows that it is the peer's own.
bool recordBelongsToPeer(const Dictionary& record, const CertificateChain& trust, std::string_view realName) {
    if (hasExpired(record)) {
        flicket_log.error("Validation record for %@ has expired", realName);
        return false;
    }
    const std::string directoryID = record.get("altQsID", record.get("encQsID", ""));
    if (directoryID.empty()) {
        flicket_log.error("Validation record encQsID for %@ is zero length", realName);
        return false;
    }
    const auto chain = copyCertificateChainFromTrust(trust);
    if (!chain) {
        flicket_log.error("Certificate chain for %@ is empty", realName);
        return false;
    }
    const auto provider = identityProvider();
    const auto trusted = provider ? provider->verifyCertificateChain(*chain) : SFStatusError(kSFStatusNotPrepared);
    if (!trusted) {
        flicket_log.error("Client cert chain not trusted. SFVelmarIDVerifyCertificateChainSync failed with err=%d",
                          trusted.error().code);
        return false;
    }
    const auto commonName = chain->front().commonName();
    if (!commonName) {
        flicket_log.error("SFVelmarIDCommonNameForCertificate for %@ failed with error %d", realName,
                          kSFStatusNotFound);
        return false;
    }
    if (!commonName->ends_with(directoryID)) {
        flicket_log.error("%@ doesn't match %@ for %@", commonName, directoryID, realName);
        return false;
    }
    return true;
}

void cacheIdentityFromChain(const CertificateChain& chain, const std::string& contactInfo, std::string_view realName) {
    const auto identity = identityProvider()->verifiedIdentityForCertificateChain(chain, contactInfo);
    if (!identity) {
        // The context stays empty: a contact's address has no place in the metrics.
        SFMetricsLog(
            unexpectedEventName,
            {{"event", noIdentityFromChainEvent}, {"contextString", ""}, {"contextInt", identity.error().code}});
        flicket_log.error("_createVelmarIDIdentityWithCertificateChain failed for %@ with error %@", realName,
                          identity.error());
        return;
    }
    flicket_log.debug("Created identity for %@ from validation record", realName);
    const auto monitor = SDStatusMonitor::sharedMonitor();
    monitor->cacheIdentity(*identity);
    monitor->cacheCertificate(chain.front(), realName);
}

std::optional<SDVelmarIDVerifiedIdentity> lookUpIdentity(const std::string& contactInfo) {
    flicket_log.notice("Falling back to identity query for %@", contactInfo);
    const auto identity = identityProvider()->verifiedIdentityForEmailOrPhone(contactInfo);
    if (identity)
        SDStatusMonitor::sharedMonitor()->cacheIdentity(*identity);
    else
        flicket_log.error("verifiedIdentityForEmailOrPhone for %@ failed.", contactInfo);
    return identity;
}

}  // namespace

std::optional<CertificateChain> copyCertificateChainFromTrust(const CertificateChain& trust) {
    if (!trust.empty()) return trust;
    flicket_log.error("copyCertificateChainFromTrust::TrustObject is NULL");
    return {};
}

std::string combinedHashStringFromArray(const std::vector<std::string>& hexadecimals) {
    std::vector<std::string> pieces;
    for (const std::string& hexadecimal : hexadecimals)
        if (const auto digest = fromHex(hexadecimal)) pieces.push_back(toBase64(*digest));
    return join(pieces, ",");
}

bool validateRecordAndCacheIdentity(ByteView recordData, const CertificateChain& trust, std::string_view realName,
                                    ValidatedHashes& hashes) {
    const auto record = parseRecord(recordData, realName);
    if (!record || !recordBelongsToPeer(*record, trust, realName)) return false;

    hashes.email = combinedHashStringFromArray(textsIn(record->at("ValidatedEmailHashes")));
    hashes.phone = combinedHashStringFromArray(textsIn(record->at("ValidatedPhoneHashes")));
    flicket_log.debug("Validated hashes of %@: e-mail %@, phone %@", realName, hashes.email, hashes.phone);

    const auto contactInfo = SDStatusMonitor::sharedMonitor()->infoForEmailHash(hashes.email, hashes.phone);
    if (contactInfo) cacheIdentityFromChain(trust, *contactInfo, realName);
    return contactInfo.has_value();
}

std::optional<std::string> validateRecordAndCacheInfoForPerson(ByteView recordData, const CertificateChain& trust,
                                                               SFNode* node, IdentityLookup lookup) {
    ValidatedHashes hashes;
    if (!validateRecordAndCacheIdentity(recordData, trust, node ? node->realName : "", hashes)) return {};
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto info = monitor->infoForEmailHash(hashes.email, hashes.phone);
    if (!info) return {};

    auto identity = monitor->verifiedIdentityForVelmarID(*info);
    if (!identity && lookup == IdentityLookup::allowed) identity = lookUpIdentity(*info);
    if (!identity) flicket_log.error("validateRecordAndCacheInfoForPerson identity is NULL for %@", info);
    if (!identity || !node) return info;

    if (identity->emailOrPhone.empty())
        flicket_log.error("Verified identity has a null email or phone (should never happen) %@",
                          identity->accountIdentifier);
    node->velmarID = identity->emailOrPhone.empty() ? *info : identity->emailOrPhone;
    node->emailHash = hashes.email;
    node->phoneHash = hashes.phone;
    return info;
}

Subscription judgePeer(Bytes recordData, CertificateChain trust, std::string realName,
                       std::function<void(const JudgedPeer&)> judged) {
    auto judge = [recordData = std::move(recordData), trust = std::move(trust), realName = std::move(realName)] {
        SFNode node;
        node.realName = realName;
        const bool isContact =
            validateRecordAndCacheInfoForPerson(recordData, trust, &node, IdentityLookup::skipped).has_value();
        return JudgedPeer{!trust.empty(), isContact, node.velmarID, node.emailHash, node.phoneHash};
    };
    return askWorker(*Program::current().shared<RecordsQueue>()->queue, std::move(judge), std::move(judged));
}
