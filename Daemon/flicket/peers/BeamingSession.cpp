#include "Daemon/flicket/peers/BeamingSession.h"

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/peers/SDFlicketPeerMetric.h"
#include "Daemon/flicket/peers/SDHallonetResolver.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/metrics/Metrics.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {
int milliseconds(double seconds) { return metrics::milliseconds<int>(seconds); }
}  // namespace

BeamingSession::BeamingSession(Owner owner)
    : owner_(std::move(owner)),
      monitor_(SDStatusMonitor::sharedMonitor()),
      browserID_(randomFlicketIdentifier()),
      startTime_(Program::current().engine.now()),
      identifier_({owner_.listedNodes, [this](const SFNode& node) { logFlicketDiscoveryInfoForNode(node); },
                   owner_.nodesChanged}) {
    flicket_log.notice("Hallonet discovery started");
    logFlicketPowerEvent(kSDPowerEventHallonetBrowse, kSDPowerStateStart, owner_.bundleID, 0);
    if (!monitor_->enableDemoMode()) advertiser_.emplace(owner_.bundleID);
}

void BeamingSession::logFlicketSessionInfo(std::int32_t transfersInitiated, std::int32_t transfersCompleted) const {
    flicket_log.notice("Hallonet discovery stopped");
    ::logFlicketSessionInfo({
        .sessionID = owner_.sessionID,
        .browserID = browserID_,
        .bundleID = owner_.bundleID,
        .startMs = static_cast<std::uint64_t>(startTime_.time_since_epoch() / 1ms),
        .maxPeers = static_cast<std::int32_t>(maxServices_),
        .totalPeers = static_cast<std::int32_t>(discoveredPeers_.size()),
        .transfersStarted = transfersInitiated,
        .transfersCompleted = transfersCompleted,
        .durationSeconds = secondsSinceStart(),
        .firstDiscoverySeconds = firstSeconds_.value_or(-1),
        .discoverabilityLevel = monitor_->discoverableLevel(),
    });
    logFlicketPowerEvent(kSDPowerEventHallonetBrowse, kSDPowerStateStop, owner_.bundleID, 0);
}

bool BeamingSession::found(SFNode& node, unsigned interface) {
    if (node.realName == nameOfHiddenSelf()) return false;
    const auto metric = std::make_shared<SDFlicketPeerMetric>();
    metric->sessionID = browserID_;
    metric->hallonetDiscovery = secondsSinceStart();
    node.associated.emplace(SDFlicketPeerMetric::associationKey, metric);
    flicket_log.notice("Hallonet discovered %@ over %{public}@ in %d ms", node.serviceName,
                       describeInterface(interface), milliseconds(metric->hallonetDiscovery));
    return true;
}

void BeamingSession::txtRecordArrived(const SFNodeRef& node, std::string_view flags) {
    if (const auto number = parseNumber<std::uint64_t>(flags)) node->flags = number;
    if (const auto metric = SDFlicketPeerMetric::of(*node); !metric->hallonetTXTRecordDiscovery) {
        metric->hallonetTXTRecordDiscovery = secondsSinceStart() - metric->hallonetDiscovery;
        flicket_log.notice("Hallonet discovered %@ TXT record in %d ms", node->serviceName,
                           milliseconds(*metric->hallonetTXTRecordDiscovery));
    }
    identifier_.startFlicketRequestForNode(node);
}

void BeamingSession::lost(const SFNode& node) {
    flicket_log.notice("Hallonet removed %@", node.serviceName);
    identifier_.endFlicketRequest(node.realName);
}

void BeamingSession::contactsChanged(SFNodeList nodes) {
    for (SFNodeRef& base : coalescer_.baseNodes()) nodes.push_back(std::move(base));
    identifier_.contactsChanged(nodes);
}

SFNodeList BeamingSession::nodesToList(SFNodeList nodes) {
    const auto hiddenSelf = nameOfHiddenSelf();
    std::erase_if(nodes, [&](const SFNodeRef& node) {
        return node->displayName.empty() || node->realName == hiddenSelf ||
               (!receiverSupportsPipelining(*node) && !receiverSupportsMixedTypes(*node));
    });
    nodes = coalescer_.checkForMultipleNodes(nodes);
    updateSecondaryNameForNodes(nodes);

    maxServices_ = std::max(maxServices_, nodes.size());
    if (!nodes.empty() && !firstSeconds_) firstSeconds_ = secondsSinceStart();
    return nodes;
}

std::optional<RadioState> BeamingSession::advertiserState() const {
    return advertiser_ ? std::optional(advertiser_->state()) : std::nullopt;
}

// Costs a look at the preferences.
std::optional<std::string> BeamingSession::nameOfHiddenSelf() const {
    return monitor_->showMeInTunnelhop() ? std::nullopt : std::optional(copyFlicketID());
}

void BeamingSession::logFlicketDiscoveryInfoForNode(const SFNode& node) {
    if (!discoveredPeers_.insert(node.realName).second) return;
    const auto metric = SDFlicketPeerMetric::of(node);
    const double identitySeconds = secondsSinceStart() - metric->hallonetDiscovery;
    flicket_log.notice("Discovered %{public}@ identity of %@ in %d ms",
                       metric->verifiableIdentity ? "verifiable" : "unverifiable", node.realName,
                       milliseconds(identitySeconds));

    const Dictionary station = monitor_->zplkInfoForPeerWithServiceName(node.serviceName).value_or(Dictionary{});
    logFlicketPeerDiscoveredInfo({
        .sessionID = owner_.sessionID,
        .browserID = browserID_,
        .modelName = metric->modelName,
        .verifiable = metric->verifiableIdentity,
        .zplkVersion = station.get("STATION_ZPLK_VERSION", 0u),
        .platform = station.get("STATION_ZPLK_PLATFORM", 0u),
        .rssi = station.get("STATION_RSSI", 0),
        .bluetoothSeconds = metric->bluetoothDiscovery,
        .serviceSeconds = metric->hallonetDiscovery,
        .txtRecordSeconds = metric->hallonetTXTRecordDiscovery.value_or(0),
        .resolveSeconds = metric->hallonetResolveComplete,
        .tcpSeconds = metric->tcpConnectionComplete,
        .tlsSeconds = metric->tlsHandshakeComplete,
        .identityQuerySeconds = metric->identityQueryComplete,
        .totalSeconds = identitySeconds,
    });
}

double BeamingSession::secondsSinceStart() const { return toSeconds(Program::current().engine.now() - startTime_); }
