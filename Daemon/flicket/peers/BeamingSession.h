#pragma once

#include "Daemon/flicket/peers/PeerCoalescer.h"
#include "Daemon/flicket/peers/PeerIdentifier.h"
#include "Daemon/flicket/peers/WakeAdvertiser.h"
#include "Daemon/metrics/FlicketMetrics.h"

class SDStatusMonitor;

// What a beaming browser has only while it browses: it wakes receivers, has them identified, decides which are listed,
// and keeps the figures for the metrics. Lives on the main queue.
class BeamingSession {
public:
    struct Owner {
        std::optional<std::string> sessionID, bundleID;
        std::function<SFNodeList()> listedNodes;
        Task nodesChanged;  // may destroy the session
    };

    explicit BeamingSession(Owner owner);

    // Sends the record of the session, which is then destroyed.
    void logFlicketSessionInfo(std::int32_t transfersInitiated, std::int32_t transfersCompleted) const;

    // Answers whether the service is worth a closer look, which this device's own is not.
    bool found(SFNode& node, unsigned interface);
    void txtRecordArrived(const SFNodeRef& node, std::string_view flags);
    void lost(const SFNode& node);
    bool hasDiscovered(const std::string& realName) const { return discoveredPeers_.contains(realName); }
    void treatAsGone(const SFNodeRef& node) { identifier_.treatAsGone(node); }
    void contactsChanged(SFNodeList nodes);

    SFNodeList nodesToList(SFNodeList nodes);

    std::optional<RadioState> advertiserState() const;

private:
    std::optional<std::string> nameOfHiddenSelf() const;
    void logFlicketDiscoveryInfoForNode(const SFNode& node);
    double secondsSinceStart() const;

    const Owner owner_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::string browserID_;
    const Instant startTime_;
    std::optional<double> firstSeconds_;
    std::size_t maxServices_ = 0;
    std::set<std::string> discoveredPeers_;

    PeerCoalescer coalescer_;
    PeerIdentifier identifier_;
    std::optional<WakeAdvertiser> advertiser_;
};
