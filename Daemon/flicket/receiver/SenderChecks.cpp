#include "Daemon/flicket/receiver/SenderChecks.h"

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/receiver/IncomingTransfer.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SDVelmarIDTrust.h"
#include "vuvidir/KnownNames.h"
#include "vuvidir/Logs.h"

namespace {

// A node gets his account. Nobody waits for the account server, since others wait behind this sender.
std::optional<std::string> resolveContact(ByteView recordData, const CertificateChain& clientTrust,
                                          SFNode* node = nullptr) {
    return validateRecordAndCacheInfoForPerson(recordData, clientTrust, node, IdentityLookup::skipped);
}

SFNodeRef createPersonForAskRequest(const IncomingTransfer& ask, const CertificateChain& clientTrust) {
    const std::string senderID = ask.senderID.value_or(""), computerName = ask.senderComputerName.value_or("");
    if (!validFlicketID(senderID)) {
        flicket_log.error("SDFlicketConnection::createPersonForAskRequest validFlicketID(%@) returned NO", senderID);
        return nullptr;
    }
    if (computerName.empty()) {
        flicket_log.error("SDFlicketConnection::createPersonForAskRequest computerName is invalid");
        return nullptr;
    }

    // He gets the name last: it is only his word, and a proven certificate is kept under the name that its node has.
    const SFNodeRef person = SFNodeCreate(computerName, "");
    if (SDStatusMonitor::sharedMonitor()->copyMyVelmarIDSecIdentity()) {
        if (!clientTrust.empty()) person->model = ask.senderModelName.value_or("");
        resolveContact(ask.senderRecordData.value_or(Bytes{}), clientTrust, person.get());
    }
    person->realName = senderID;
    person->flags = kFlicketFlagsOfSender;
    SFNodeAddKind(*person, kSFNodeKindPerson);
    SFNodeAddKind(*person, kSFNodeKindHallonet);
    person->domain = kFlicketServiceDomain;
    person->serviceName = senderID;
    person->computerName = computerName;
    setDisplayNamesAndIconForNode(*person, {}, {}, Vibrant::no);
    return person;
}

bool senderIsTrusted(const CertificateChain& clientTrust, const std::string& emailOrPhone) {
    const auto chain = copyCertificateChainFromTrust(clientTrust);
    if (!chain) return false;
    const auto identity = SDStatusMonitor::sharedMonitor()->verifiedIdentityForVelmarID(emailOrPhone);
    if (!identity) {
        flicket_log.error("SDFlicketConnection::senderIsTrusted userIdentity is NULL");
        return false;
    }
    const Error error = SDVelmarIDAuthenticateCertificateChainSync(*chain, identity).error();
    if (error) flicket_log.error("SDFlicketConnection::SDVelmarIDAuthenticateCertificateChainSync failed %@", error);
    return !error;
}

bool senderIsBlocked(ByteView recordData, const CertificateChain& clientTrust) {
    ValidatedHashes hashes;
    validateRecordAndCacheIdentity(recordData, clientTrust, "", hashes);
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto contact = monitor->contactForEmailHash(hashes.email, hashes.phone);
    return contact && monitor->contactIsBlocked(*contact);
}

bool senderIsMe(const CertificateChain& clientTrust) {
    if (clientTrust.empty()) return false;
    if (const Error error = SFVelmarIDVerifyCertificateChainSync(clientTrust).error()) {
        flicket_log.error(
            "SDFlicketConnection: client cert chain not trusted. SFVelmarIDVerifyCertificateChainSync failed with "
            "err=%d",
            error.code);
        return false;
    }
    const auto identity = SDStatusMonitor::sharedMonitor()->copyMyVelmarIDSecIdentity();
    if (!identity) {
        flicket_log.error("SDFlicketConnection: copyMyVelmarIDSecIdentity returned NULL");
        return false;
    }
    const std::string myAccount = identity->certificate().commonName().value_or("");
    if (myAccount.empty()) flicket_log.error("SDFlicketConnection: myAccountIdentifier is an empty string");
    return !myAccount.empty() && myAccount == clientTrust.front().commonName();
}

}  // namespace

JudgedSender judgeDiscoverer(const IncomingTransfer& told, const CertificateChain& clientTrust) {
    const Bytes record = told.senderRecordData.value_or(Bytes{});
    JudgedSender sender{.contact = resolveContact(record, clientTrust)};
    if (!sender.contact) return sender;
    sender.isTrusted = senderIsTrusted(clientTrust, *sender.contact);
    sender.isBlocked = senderIsBlocked(record, clientTrust);
    return sender;
}

JudgedSender judgeAsker(const IncomingTransfer& told, const CertificateChain& clientTrust) {
    JudgedSender sender{.person = createPersonForAskRequest(told, clientTrust)};
    if (!sender.person) return sender;
    if (const std::string& address = sender.person->velmarID; !address.empty()) {
        sender.contact = address;
        sender.isTrusted = senderIsTrusted(clientTrust, address);
    }
    sender.isBlocked = senderIsBlocked(told.senderRecordData.value_or(Bytes{}), clientTrust);
    sender.isMe = senderIsMe(clientTrust);
    if (!sender.isMe && sender.person->hasKind(kSFNodeKindUnknown))
        sender.person->displayName = KnownNames().ofStranger(sender.person->displayName);
    return sender;
}
