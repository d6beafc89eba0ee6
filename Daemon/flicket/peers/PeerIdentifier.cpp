#include "Daemon/flicket/peers/PeerIdentifier.h"

#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/flicket/peers/SDFlicketPeerMetric.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

// A receiver that was killed stays announced for minutes, and its restart under the same name is no news. Nor is that
// of one that tells only contacts its name, and now tells everyone.
constexpr Duration retryIntervalMin = 5s;
// The more there are, the longer each waits: no crowd keeps us busy.
constexpr Duration retryIntervalForEach = 250ms;

// A node goes to every client, and all nodes in one message: strangers must not be able to fill that.
constexpr std::size_t nameSizeMax = 255, capabilitiesSizeMax = 4096;

std::optional<std::string> shortenedName(const Value& told) {
    const auto* name = told.as<std::string>();
    return name ? std::optional(toUtf8(toCodePoints(name->substr(0, nameSizeMax)))) : std::nullopt;
}

bool isRefusal(const Dictionary& results) {
    for (Error error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}); error;
         error = error.underlying())
        if (error.is(posix::domain, posix::connectionRefused)) return true;
    return false;
}

void setNames(SFNode& node, const SFNodeList& listed) { setDisplayNamesAndIconForNode(node, listed, {}, Vibrant::yes); }

}  // namespace

void PeerIdentifier::startFlicketRequestForNode(const SFNodeRef& node) {
    const auto prober = Program::current().find<PeerProber>();
    const bool identified = !node->emailHash.empty() || !node->phoneHash.empty();
    if (!prober || identified || flicketRequests_.contains(node->realName)) return;

    retries_.erase(node->realName);
    flicketRequests_[node->realName] =
        prober->probe(*node, std::bind_front(&PeerIdentifier::flicketClient, this, node));
}

void PeerIdentifier::endFlicketRequest(const std::string& realName) {
    flicketRequests_.erase(realName);
    retries_.erase(realName);
}

void PeerIdentifier::treatAsGone(const SFNodeRef& node) {
    flicket_log.notice("%@ refuses connections, treating it as gone", node->realName);
    node->displayName = node->computerName = node->velmarID = node->emailHash = node->phoneHash = "";
    SFNodeRemoveKind(*node, kSFNodeKindMe);  // whoever answers next has to prove it anew
    probeEnded(node);
}

void PeerIdentifier::probeEnded(const SFNodeRef& node) {
    endFlicketRequest(node->realName);
    if (!node->displayName.empty()) return;
    const auto retry = [this, node] { startFlicketRequestForNode(SFNodeRef(node)); };
    Timer& timer = retries_.try_emplace(node->realName, Program::current().mainQueue, retry).first->second;
    timer.arm(std::max<Duration>(retryIntervalMin, std::ssize(retries_) * retryIntervalForEach));
}

void PeerIdentifier::flicketClient(const SFNodeRef& probed, SFOperationEvent event, const Dictionary& results,
                                   const CertificateChain& trust) {
    const SFNodeRef node = probed;  // ending the probe frees what it was given
    flicket_log.debug("Client event callback for event %ld and node %@", event, node);
    switch (event) {
        case kSFOperationEventStarted: return;
        case kSFOperationEventCancelled:
        case kSFOperationEventErrorOccurred:
            if (!isRefusal(results)) return probeEnded(node);
            treatAsGone(node);
            break;
        case kSFOperationEventFinished:
            takeAnswer(node, results, trust);
            probeEnded(node);
            break;
        default:
            return flicket_log.error("%{public}@: UNHANDLED EVENT %{public}@ [%d] %@",
                                     "flicketClient:event:withResults:", SFOperationEventToString(event), event,
                                     results);
    }
    owner_.nodesChanged();
}

void PeerIdentifier::takeAnswer(const SFNodeRef& node, const Dictionary& results, const CertificateChain& trust) {
    const SFNodeList listed = owner_.listedNodes();
    const auto computerName = shortenedName(results.at(kSFOperationReceiverComputerNameKey));
    node->computerName = computerName.value_or("");
    const auto* capabilities = results.find<Bytes>(kSFOperationReceiverMediaCapabilitiesKey);
    if (capabilities && capabilities->size() <= capabilitiesSizeMax) node->mediaCapabilities = *capabilities;

    if (trust.empty()) {
        flicket_log.error("Discovery validation failed because TrustObject is NULL");
        return setNames(*node, listed);
    }
    const auto info = validateRecordAndCacheInfoForPerson(results.get(kSFOperationReceiverRecordDataKey, Bytes{}),
                                                          trust, node.get(), IdentityLookup::skipped);
    const auto model = shortenedName(results.at(kSFOperationReceiverModelNameKey));
    node->model = model.value_or("");
    if (computerName) {
        const auto metric = SDFlicketPeerMetric::of(*node);
        metric->modelName = model;
        metric->verifiableIdentity = info.has_value();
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
        startIdentityQueryForNode(node);
        setNames(*node, listed);
    }
    owner_.nodesChanged();
}
