#include "Daemon/flicket/peers/PeerIdentifier.h"

#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/peers/SDFlicketPeerMetric.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

// Much happens over there that is no news here: a receiver that was killed stays announced for minutes, and its restart
// under the same name is none. Nor is it when one that told only contacts its name now tells everyone, or when its user
// has made ours a contact. So whoever is no contact's is asked again, and soonest who is not even listed.
constexpr Duration retryIntervalOfHidden = 5s, retryIntervalOfListed = 15s;
// The more there are, the longer each waits: no crowd keeps us busy.
constexpr Duration retryIntervalForEach = 250ms;
constexpr Duration contactsSettleTime = 1s;

// A node goes to every client, and all nodes in one message: strangers must not be able to fill that.
constexpr std::size_t nameSizeMax = 255, capabilitiesSizeMax = 4096;

std::optional<std::string> shortenedName(const Value& told) {
    const auto* name = told.as<std::string>();
    return name ? std::optional(toUtf8(toCodePoints(name->substr(0, nameSizeMax)))) : std::nullopt;
}

// It refuses, or has been out of reach until its announcement ran out.
bool hasGone(const Dictionary& results) {
    for (Error error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}); error;
         error = error.underlying())
        if (error.is(posix::domain, posix::connectionRefused) || error.is(posix::domain, posix::timedOut)) return true;
    return false;
}

// Whose record has proved addresses or numbers of one of the user's contacts.
bool isIdentified(const SFNode& node) { return !node.emailHash.empty() || !node.phoneHash.empty(); }

void setNames(SFNode& node, const SFNodeList& listed) { setDisplayNamesAndIconForNode(node, listed, {}, Vibrant::yes); }

}  // namespace

void PeerIdentifier::startFlicketRequestForNode(const SFNodeRef& node) {
    const auto prober = Program::current().find<PeerProber>();
    if (!prober || isIdentified(*node) || flicketRequests_.contains(node->realName)) return;

    retries_.erase(node->realName);
    flicketRequests_[node->realName] =
        prober->probe(*node, std::bind_front(&PeerIdentifier::flicketClient, this, node));
}

void PeerIdentifier::endFlicketRequest(const std::string& realName) {
    flicketRequests_.erase(realName);
    retries_.erase(realName);
}

void PeerIdentifier::treatAsGone(const SFNodeRef& node) {
    flicket_log.notice("%@ cannot be reached, treating it as gone", node->realName);
    node->displayName = node->computerName = node->velmarID = node->emailHash = node->phoneHash = "";
    SFNodeRemoveKind(*node, kSFNodeKindMe);  // whoever answers next has to prove it anew
    probeEnded(node);
}

void PeerIdentifier::probeEnded(const SFNodeRef& node) {
    endFlicketRequest(node->realName);
    if (isIdentified(*node)) return;
    const auto retry = [this, node] { startFlicketRequestForNode(SFNodeRef(node)); };
    Timer& timer = retries_.try_emplace(node->realName, Program::current().mainQueue, retry).first->second;
    const Duration interval = node->displayName.empty() ? retryIntervalOfHidden : retryIntervalOfListed;
    timer.arm(std::max<Duration>(interval, std::ssize(retries_) * retryIntervalForEach));
}

void PeerIdentifier::flicketClient(const SFNodeRef& probed, SFOperationEvent event, const Dictionary& results,
                                   const CertificateChain& trust) {
    const SFNodeRef node = probed;  // ending the probe frees what it was given
    const Dictionary before = node->encode();
    flicket_log.debug("Client event callback for event %ld and node %@", event, node);
    switch (event) {
        case kSFOperationEventStarted: return;
        case kSFOperationEventCancelled:
        case kSFOperationEventErrorOccurred: hasGone(results) ? treatAsGone(node) : probeEnded(node); break;
        case kSFOperationEventFinished: return judgeAnswer(node, results, trust);
        default:
            return flicket_log.error("%{public}@: UNHANDLED EVENT %{public}@ [%d] %@",
                                     "flicketClient:event:withResults:", SFOperationEventToString(event), event,
                                     results);
    }
    if (node->encode() != before) owner_.nodesChanged();
}

void PeerIdentifier::judgeAnswer(const SFNodeRef& node, const Dictionary& results, const CertificateChain& trust) {
    const auto take = [this, node, results](const JudgedPeer& peer) {
        const Dictionary before = node->encode();
        takeAnswer(node, results, peer);
        probeEnded(node);
        if (node->encode() != before) owner_.nodesChanged();
    };
    flicketRequests_[node->realName] =
        judgePeer(results.get(kSFOperationReceiverRecordDataKey, Bytes{}), trust, node->realName, take);
}

void PeerIdentifier::takeAnswer(const SFNodeRef& node, const Dictionary& results, const JudgedPeer& peer) {
    const bool hasRecord = !results.get(kSFOperationReceiverRecordDataKey, Bytes{}).empty();
    const SFNodeList listed = hasRecord ? owner_.listedNodes() : SFNodeList{};  // only contacts' names need it
    const auto computerName = shortenedName(results.at(kSFOperationReceiverComputerNameKey));
    node->computerName = computerName.value_or("");
    const auto* capabilities = results.find<Bytes>(kSFOperationReceiverMediaCapabilitiesKey);
    if (capabilities && capabilities->size() <= capabilitiesSizeMax) node->mediaCapabilities = *capabilities;

    if (!peer.hasChain) {
        flicket_log.error("Discovery validation failed because TrustObject is NULL");
        return setNames(*node, listed);
    }
    if (!peer.velmarID.empty()) {
        node->velmarID = peer.velmarID;
        node->emailHash = peer.emailHash;
        node->phoneHash = peer.phoneHash;
    }
    const auto model = shortenedName(results.at(kSFOperationReceiverModelNameKey));
    node->model = model.value_or("");
    if (computerName) {
        const auto metric = SDFlicketPeerMetric::of(*node);
        metric->modelName = model;
        metric->verifiableIdentity = peer.isContact;
        owner_.discovered(*node);
    } else {
        flicket_log.notice("Identity discovery denied for %@", node->realName);
    }
    startIdentityQueryForNode(node);
    setNames(*node, listed);
}

void PeerIdentifier::startIdentityQueryForNode(const SFNodeRef& node) {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto emailOrPhone = monitor->infoForEmailHash(node->emailHash, node->phoneHash);
    if (!emailOrPhone) return node->velmarID.clear();
    if (monitor->verifiedIdentityForVelmarID(*emailOrPhone)) {
        node->velmarID = *emailOrPhone;
        return;
    }

    const auto provider = Program::current().find<PeerIdentityProvider>();
    if (!provider) return;
    const auto handle = identityQueries_.guard(
        [this, node, emailOrPhone](const auto& identity) { handleIdentity(*node, *emailOrPhone, identity); });
    provider->verifiedIdentityForEmailOrPhone(*emailOrPhone,
                                              [queue = Program::current().mainQueue, handle](auto identity) {
                                                  queue->async(std::bind_front(handle, std::move(identity)));
                                              });
}

void PeerIdentifier::handleIdentity(SFNode& node, const std::string& emailOrPhone,
                                    const Result<SDVelmarIDVerifiedIdentity>& identity) {
    if (!identity)
        return flicket_log.error("SDHallonetBrowse:: failed to copy identity for %@ with error %@", emailOrPhone,
                                 identity.error());
    const auto monitor = SDStatusMonitor::sharedMonitor();
    if (*identity == monitor->verifiedIdentityForVelmarID(node.velmarID)) return;

    const SFNodeList listed = owner_.listedNodes();
    monitor->cacheIdentity(*identity);
    node.velmarID = identity->emailOrPhone;
    setNames(node, listed);
    owner_.nodesChanged();
}

void PeerIdentifier::contactsChanged(const SFNodeList& nodes) {
    identityQueries_.reset();
    const SFNodeList listed = owner_.listedNodes();
    for (const SFNodeRef& node : nodes) {
        if (!isIdentified(*node)) continue;
        startIdentityQueryForNode(node);
        setNames(*node, listed);
    }
    // A stranger may be a contact now. Only his answer tells, since no record is kept of strangers.
    for (auto& [realName, retry] : retries_) retry.arm(contactsSettleTime);
    owner_.nodesChanged();
}
