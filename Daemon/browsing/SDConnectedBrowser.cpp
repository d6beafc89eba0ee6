/*
 * Turns the table of mounted volumes into one node for each server, and keeps a counted list of
 * peers in transfer beside it. A change of the mounts becomes a notice, the notice arms the timer,
 * and the timer runs the build, which hands the mount points to the status monitor and compares
 * the servers with the last ones. Observers hear of it only if something differs. Peers take a
 * separate path that needs neither the timer nor a client.
 */
#include "Daemon/browsing/SDConnectedBrowser.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/ServiceURLs.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/mounts/MountTable.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration buildDelay = 10ms, peerLingerTime = 2s;

// A KFP volume would answer a control call with its server's name. No file system of Linux does.
std::optional<std::string> SDServerNameForKFPMountPoint(const Path&) {
    browser_log.error("This is not a valid KFP volume (control call returned %d errno = %d)\n", -1,
                      posix::notSupported);
    return {};
}

// Names that differ only in case or in a trailing dot count as one when clashes are looked for.
std::string plainName(std::string_view name) { return lowerAscii(copyRemoveTrailingDot(name)); }

}  // namespace

SDConnectedBrowser::SDConnectedBrowser()
    : monitor_(SDStatusMonitor::sharedMonitor()), timer_(queue_, [this] { buildNodesAndNotify(); }) {}

void SDConnectedBrowser::firstClientStarted() {
    // The first build runs from the timer, not inside the client's start.
    timer_.arm(0s);
    const auto center = NotificationCenter::current();
    observers_.push_back(
        center->observeOn(queue_, kStatusVolumesChanged, [this](const Notification&) { timer_.arm(buildDelay); }));
    observers_.push_back(center->observeOn(queue_, kStatusLegacyModeChanged, [this](const Notification&) {
        if (flicketPeople_.clear()) NotificationCenter::current()->post(kBrowsingConnectedChanged);
    }));
    // The watcher only posts the notice that is observed above, so changes of the mounts and
    // notices posted elsewhere lead to the same delayed build.
    auto watcher = MountTable::current()->watch(queue_, [center] { center->post(kStatusVolumesChanged); });
    if (!watcher) browser_log.error("Cannot watch the mounted volumes: %@", watcher.error());
    // Without a watcher the subscription is empty, and the notice alone still brings a new build.
    volumeChanges_ = std::move(watcher).valueOr({});
}

void SDConnectedBrowser::lastClientStopped() {
    timer_.cancel();
    observers_.clear();
    volumeChanges_.cancel();
    servers_.clear();
    // Goes with the emptied table, so that the next first build is compared with nothing. The
    // people in transfer stay counted.
    connectedCount_ = 0;
}

bool SDConnectedBrowser::buildNodesAndNotify() {
    const Result<SFNodeList> connected = connectedNodes();
    if (!connected) {
        browser_log.error("SDConnectedBrowser::getResourceValue %@", connected.error());
        return false;
    }
    if (combineRecentAndConnectedNodes(*connected)) NotificationCenter::current()->post(kBrowsingConnectedChanged);
    return true;
}

Result<SFNodeList> SDConnectedBrowser::connectedNodes() const {
    struct ServerVolume {
        Path path;
        SplitURL url;
        std::string host, toldName;
    };
    // Two passes are needed: whether a name stands for several hosts is known only when all
    // volumes have been seen.
    std::vector<ServerVolume> volumes;
    std::map<std::string, std::set<std::string>> hostsOfName;
    for (const MountedVolume& volume : TRY(MountTable::current()->volumes())) {
        const SplitURL url = splitURL(volume.remountURL);
        if (volume.isOptical || url.host.empty() || url.scheme.empty() || url.scheme == kSFNodeProtocolFile) continue;
        const std::string host = lowerAscii(url.host), toldName = serverName(volume, host);
        volumes.push_back({volume.path, url, host, toldName});
        // The host counts as a name too, so a server that goes by the host name of another mounted
        // one also clashes. If a.example and b.example are both told to be Attic, each is listed
        // under its host.
        for (const std::string& name : {toldName, host}) hostsOfName[plainName(name)].insert(host);
    }

    std::map<std::string, SFNodeRef> nodeForHost;
    SDStatusMonitor::MountPoints mountPoints;
    for (const auto& [path, url, host, toldName] : volumes) {
        // Anybody can announce any name for any host. One that would stand for several servers stands for none.
        const std::string& name = hostsOfName[plainName(toldName)].size() > 1 ? host : toldName;
        const SFNodeRef node = SFNodeCreate(name == host ? copyRemoveTrailingDot(host) : name, name);
        node->hostName = host;
        // Leaves out the share and the user, so a second share of the same server does not look
        // like another URL.
        node->url = createURL({.protocol = url.scheme, .host = host, .port = url.port});
        SFNodeAddKind(*node, kSFNodeKindConnected);
        // Several volumes of one host end in one node, with the scheme and port of the last; their
        // paths are all kept below.
        nodeForHost[host] = node;
        mountPoints[name].push_back(path);
    }
    monitor_->setServerMountPoints(std::move(mountPoints));
    monitor_->setOptDiscMountPoints({});
    return valuesOf(nodeForHost);
}

std::string SDConnectedBrowser::serverName(const MountedVolume& volume, const std::string& host) const {
    // From the best source to the poorest: the monitor's name, the service named in the mount's
    // URL, the volume's own answer, and at last the host.
    if (const auto name = monitor_->serverNameForHost(host)) return *name;
    if (const auto service = netServiceOf(volume.remountURL)) return service->name;
    if (splitURL(volume.remountURL).scheme != kSFNodeProtocolKFP) return host;
    return SDServerNameForKFPMountPoint(volume.path).value_or(host);
}

bool SDConnectedBrowser::combineRecentAndConnectedNodes(const SFNodeList& connected) {
    std::map<std::string, SFNodeRef> servers;
    for (const SFNodeRef& node : connected) servers[node->realName] = node;

    // The sizes reveal a server that has gone. If b gives way to c the sizes stay equal, but c is
    // unknown below and counts as a change.
    bool changed = connected.size() != connectedCount_ || servers.size() != servers_.size();
    for (auto& [name, node] : servers) {
        const auto known = servers_.find(name);
        // The URLs have to be compared before the known node is overwritten.
        changed |= known == servers_.end() || known->second->url != node->url;
        if (known == servers_.end()) continue;
        *known->second = *node;  // whoever holds the node sees the change
        node = known->second;
    }
    connectedCount_ = connected.size();
    servers_ = std::move(servers);
    return changed;
}

void SDConnectedBrowser::addFlicketPerson(const SFNodeRef& person) {
    queue_->assertCurrent();
    // The notice names this browser as its object when a peer comes, and nothing when one goes.
    if (flicketPeople_.add(person)) postLater(this);
}

void SDConnectedBrowser::removeFlicketPerson(const SFNodeRef& person) {
    // If the same peer begins another transfer within the two seconds, the count goes from 1 to 2
    // and this late removal takes it back to 1, so the peer stays listed and no notice is posted.
    queue_->after(monitor_->wirelessEnabled() ? peerLingerTime : 0s, weakly(this, [person](SDConnectedBrowser& self) {
                      if (self.flicketPeople_.remove(person)) self.postLater(nullptr);
                  }));
}

void SDConnectedBrowser::postLater(const void* object) const {
    // Posted from the queue, so observers run after the caller's change and not in the midst of
    // it.
    queue_->async([object] { NotificationCenter::current()->post(kBrowsingConnectedChanged, object); });
}
