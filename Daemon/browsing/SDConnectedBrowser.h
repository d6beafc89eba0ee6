#pragma once

#include "Daemon/browsing/NodeLists.h"
#include "Daemon/browsing/PeopleInTransfer.h"
#include "Daemon/browsing/SharedBrowser.h"
#include "platform/queues/Timer.h"
#include "platform/values/Result.h"

class SDStatusMonitor;
struct MountedVolume;

// Lists the servers whose volumes are mounted, and the peers with whom a transfer is under way; posts
// kBrowsingConnectedChanged. The mount table is watched only while it has clients, but peers are counted at all times.
// No recent servers are kept, and no optical volume names its server.
class SDConnectedBrowser final : public SharedBrowser<SDConnectedBrowser> {
public:
    SDConnectedBrowser();

    SFNodeList nodes() const { return valuesOf(servers_); }
    SFNodeList optDiscNodes() const { return {}; }
    SFNodeList flicketNodes() const { return flicketPeople_.nodes(); }

    // Nodes cannot be added or removed by hand.
    int addNode(const SFNodeRef&) { return -1; }
    int removeNode(const SFNodeRef&) { return -1; }

    // These two count. A peer stays listed for a moment after the transfer.
    void addFlicketPerson(const SFNodeRef& person);
    void removeFlicketPerson(const SFNodeRef& person);

    // While it has clients; also brings the monitor's mount points up to date. False: the volumes cannot be listed just
    // now, and all stays as it was.
    bool buildNodesAndNotify();

private:
    friend SharedBrowser;

    void firstClientStarted();
    void lastClientStopped();
    Result<SFNodeList> connectedNodes() const;
    std::string serverName(const MountedVolume& volume, const std::string& host) const;
    bool combineRecentAndConnectedNodes(const SFNodeList& connected);  // answers whether anything has changed
    void postLater(const void* object) const;

    const std::shared_ptr<SDStatusMonitor> monitor_;
    std::map<std::string, SFNodeRef> servers_;  // by name
    std::size_t connectedCount_ = 0;            // of hosts
    PeopleInTransfer flicketPeople_;
    Timer timer_;  // of the next build
    std::vector<Subscription> observers_;
    Subscription volumeChanges_;
};
