/*
 * Connects the nearby agent's sessions to the rest of the daemon. It supplies the callbacks
 * through which sessions learn this device's name, account and known peers, and judge the account
 * of a peer. It also registers the client requests, which reach those sessions through a desk kept
 * on each connection.
 */
#include "Daemon/nearby/AgentSessions.h"

#include "Daemon/core/SDKonduConnection.h"
#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SDVelmarIDTrust.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/Facts.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFVelmarIDTrust.h"
#include "vuvidir/nearby/SessionDesk.h"

namespace {

// An account is offered only when both the identity and its validation record are present, since a
// peer needs the chain and the record together to judge it.
std::optional<nearby::SessionHost::Account> ownAccount() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto identity = monitor->copyMyVelmarIDSecIdentity();
    const Bytes record =
        monitor->myVelmarIDValidationRecord().value_or(Dictionary()).get(kVelmarIDAccountValidationRecordData, Bytes());
    if (!identity || record.empty()) return {};
    return nearby::SessionHost::Account{SDTrustChainForIdentity(*identity), record};
}

// Blocks. Each address is looked up alone, since an account may have those of several contacts.
Result<std::string> contactOfAccount(const CertificateChain& chain, ByteView record, const std::string& wanted) {
    ValidatedHashes hashes;
    // Not proven means the record failed validation against the chain; not found, below, means it
    // passed but led to no acceptable contact.
    if (!validateRecordAndCacheIdentity(record, chain, "", hashes)) return SFStatusError(kSFStatusNotProven);
    const auto monitor = SDStatusMonitor::sharedMonitor();
    // Email digests are tried before phone digests, and the first acceptable contact wins.
    for (const std::string& combined : {hashes.email, hashes.phone})
        for (const Bytes& digest : digestsInCombinedHash(combined)) {
            const auto contact = monitor->contactForEmailHash(toBase64(digest), "");
            // An empty wanted identifier accepts any contact. A blocked or different contact does
            // not end the search, because a later digest may still match.
            if (contact && (wanted.empty() || contact->identifier == wanted) && !monitor->contactIsBlocked(*contact))
                return contact->identifier;
        }
    return SFStatusError(kSFStatusNotFound);
}

void serveSessionRequest(SDKonduConnection& client, kondu::Call call) {
    // The desk is made at a client's first request and kept on its connection, so later requests
    // find the same one.
    if (!client.find<nearby::SessionDesk>())
        client.keep(std::make_shared<nearby::SessionDesk>(SDNearbyAgent::sharedNearbyAgent()->sessions()));
    kondu::targetOf<SFSessionRequests>(client.find<nearby::SessionDesk>())->receive(std::move(call));
}

}  // namespace

// A missing or malformed identifier yields a default Uuid instead of an error.
Uuid ownBluetoothIdentifier() { return Uuid::parse(Facts().get(facts::bluetoothID)).value_or(Uuid()); }

// The callbacks hold knownDevices and advertisements by reference, so both must outlive the
// returned sessions.
std::shared_ptr<nearby::Sessions> makeAgentSessions(const std::shared_ptr<Queue>& queue, KnownDevices& knownDevices,
                                                    OwnAdvertisements& advertisements) {
    using nearby::SessionHost;
    // The lookup blocks, so it runs on a queue of its own. The contact is computed while the inner
    // task is being built, still on that queue; only the finished result goes back to the
    // sessions' queue, where judged is called.
    const auto judgeAccount = [queue, checks = queue->program.makeQueue("com.velmar.sharing.SessionChecks")](
                                  CertificateChain chain, Bytes record, std::string wanted,
                                  SessionHost::Judged judged) {
        checks->async(
            [=] { queue->async([judged, contact = contactOfAccount(chain, record, wanted)] { judged(contact); }); });
    };
    return std::make_shared<nearby::Sessions>(
        queue,
        nearby::Connections::Options{
            .ownIdentifier = ownBluetoothIdentifier(),
            .isKnown = [&](const Uuid& peer) { return knownDevices.ownOrPaired(peer).has_value(); }},
        SessionHost{.device = queue->program.device,
                    .ownName = [] { return SDStatusMonitor::sharedMonitor()->someComputerName(); },
                    .describe = [&](const Uuid& peer) { return knownDevices.describe({.identifier = peer}); },
                    .advertiseAction = [&](const Dictionary& fields) { return advertisements.advertiseAction(fields); },
                    .ownAccount = ownAccount,
                    .isAccount = [](const auto& chain) { return !SFVelmarIDVerifyCertificateChainSync(chain).error(); },
                    .judgeAccount = judgeAccount});
}

void addSessionRequestRows(CoreRegistry& registry) {
    // Rows come from the interface itself, so a method added there is registered without a change
    // here, under the same entitlement.
    for (const kondu::Method& method : kondu::interfaceOf<SFSessionRequests>().methods)
        registry.requests.push_back({method.name, method.name, kSFEntitlementSession, serveSessionRequest});
}
