#include "Daemon/browsing/SDNodeBrowser.h"

#include "Daemon/browsing/NodeTable.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDDomainBrowser.h"
#include "Daemon/browsing/SDLessonetBrowser.h"
#include "Daemon/browsing/SDManagedBrowser.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/browsing/SDWorkgroupBrowser.h"
#include "Daemon/browsing/Sidebar.h"
#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/ManagedFacts.h"

namespace {

constexpr Duration afterChange = 200ms;
constexpr Duration burstMax = 1s;  // else one device that comes and goes without a pause would hide all others
constexpr Duration firstAnswerOfNeighborhood = 3s;  // so that the client also learns that there is nothing

// Started for as long as the answer is held.
template <class Browser>
std::shared_ptr<Browser> startedBrowser() {
    const auto browser = Browser::sharedBrowser();
    browser->start();
    return {browser.get(), [browser](Browser*) { browser->stop(); }};
}

}  // namespace

SDNodeBrowser::SDNodeBrowser(SFNodeRef parent, std::string protocol, std::string kind, kondu::Peer connection,
                             Delegate delegate)
    : parent_(std::move(parent)),
      protocol_(std::move(protocol)),
      kind_(std::move(kind)),
      connection_(std::move(connection)),
      delegate_(std::move(delegate)),
      serverBrowser_(SDServerBrowser::sharedBrowser()),
      monitor_(SDStatusMonitor::sharedMonitor()) {}

SDNodeBrowser::~SDNodeBrowser() { stop(); }

void SDNodeBrowser::start() {
    if (timer_) return;
    timer_.emplace(Program::current().mainQueue, std::bind_front(delegate_, parent_, protocol_, 0));
    if (SFNodeIsNeighborhood(*parent_)) loadNeighborhood();
    if (SFNodeIsRoot(*parent_)) loadRoot();
}

void SDNodeBrowser::stop() {
    if (!timer_) return;
    sources_.observers.clear();  // first, since a source that ends may still post
    sources_ = {};
    parent_->connectionState = 0;
    timer_.reset();
}

void SDNodeBrowser::loadNeighborhood() {
    notifyClient(firstAnswerOfNeighborhood);
    if (kind_ == kSFBrowserKindNetwork && parent_->hasKind(kSFNodeKindDomain)) loadHallonet();
    loadNetbios();
    if (kind_ == kSFBrowserKindNetwork) loadDomains();
}

void SDNodeBrowser::loadRoot() {
    const bool isDomain = parent_->hasKind(kSFNodeKindDomain);
    if (kind_ == kSFBrowserKindNetwork) {
        loadWorkgroups();
        loadConnected();
        loadManaged();
        observe(kBrowsingFilewellPrefsChanged, 0s);
    } else if (kind_ == kSFBrowserKindPrinter) {
        loadWorkgroups();
    } else if (kind_ == kSFBrowserKindRemoteDisc) {
        loadConnected();
        if (isDomain) loadOptDisc();
    } else if (kind_ == kSFBrowserKindFlicket) {
        loadConnected();
        if (!isDomain) return;
        loadWhile(
            facts::lessonetEnabled, [this] { loadLessonet(); },
            [this] {
                sources_.observers.erase(kBrowsingLessonetChanged);
                sources_.lessonetBrowser.reset();
            });
        loadWhile(
            facts::beamingAllowed, [this] { loadFlicket(); },
            [this] {
                sources_.observers.erase(kBrowsingFlicketChanged);
                sources_.domains.clear();
            });
    }
}

void SDNodeBrowser::loadWhile(const Fact<bool>& allowed, const Task& load, const Task& unload) {
    if (Facts().get(allowed)) load();
    sources_.managementChanges.push_back(Facts().observe(allowed, Program::current().mainQueue, [=, this, &allowed] {
        Facts().get(allowed) ? load() : unload();
        notifyClient(0s);
    }));
}

void SDNodeBrowser::loadHallonet() {
    for (const std::string& domain : parent_->domains) serverBrowser_->startBrowsingDomain(domain);
    if (parent_->domains.contains(kSFLocalDomain)) serverBrowser_->setHallonetBrowserMode(mode_);
    holdDomains(kBrowsingHallonetChanged, &SDServerBrowser::stopBrowsingDomain);
}

void SDNodeBrowser::loadOptDisc() {
    for (const std::string& domain : parent_->domains) serverBrowser_->startOptDiscBrowsing(domain);
    holdDomains(kBrowsingOptDiscsChanged, &SDServerBrowser::stopOptDiscBrowsing);
}

void SDNodeBrowser::loadFlicket() {
    for (const std::string& domain : parent_->domains)
        serverBrowser_->startFlicketBrowsing(domain, connection_, protocol_);
    holdDomains(kBrowsingFlicketChanged, &SDServerBrowser::stopFlicketBrowsing);
}

void SDNodeBrowser::holdDomains(std::string_view notification,
                                void (SDServerBrowser::*stopBrowsing)(const std::string&)) {
    for (const std::string& domain : parent_->domains) {
        sources_.domains[domain] = Subscription(std::bind_front(stopBrowsing, serverBrowser_, domain));
        notifyClientIfAny(nodesInDomain(domain));
    }
    observeServers(notification, sources_.domains);
}

void SDNodeBrowser::loadNetbios() {
    if (!parent_->hasKind(kSFNodeKindWorkgroup)) return;
    for (const std::string& workgroup : parent_->workgroups) {
        if (Subscription& browse = sources_.netbiosWorkgroups[workgroup]; !browse) {
            serverBrowser_->startBrowsingWorkgroup(workgroup);
            browse = Subscription(std::bind_front(&SDServerBrowser::stopBrowsingWorkgroup, serverBrowser_, workgroup));
        }
        notifyClientIfAny(serverBrowser_->netbiosNodesForWorkgroup(workgroup));
    }
    observeServers(kBrowsingNetbiosChanged, sources_.netbiosWorkgroups);
}

void SDNodeBrowser::loadDomains() {
    sources_.domainBrowser = startedBrowser<SDDomainBrowser>();
    observe(kBrowsingDomainsChanged, afterChange);
    notifyClientIfAny(sources_.domainBrowser->childrenForNode(*parent_));
}

void SDNodeBrowser::loadWorkgroups() {
    sources_.workgroupBrowser = startedBrowser<SDWorkgroupBrowser>();
    sources_.observers[kBrowsingWorkgroupsChanged] = NotificationCenter::current()->observe(
        kBrowsingWorkgroupsChanged, [this](const Notification&) { notifyClientAboutWorkgroups(); });
    if (!sources_.workgroupBrowser->nodes().empty()) notifyClientAboutWorkgroups();
}

void SDNodeBrowser::loadConnected() {
    const auto& connected = sources_.connectedBrowser = startedBrowser<SDConnectedBrowser>();
    sources_.observers[kBrowsingConnectedChanged] = NotificationCenter::current()->observe(
        kBrowsingConnectedChanged,
        [this](const Notification& change) { notifyClient(change.object ? 0s : afterChange); });
    notifyClientIfAny(kind_ == kSFBrowserKindRemoteDisc ? connected->optDiscNodes() : connected->nodes());
}

void SDNodeBrowser::loadManaged() {
    sources_.managedBrowser = startedBrowser<SDManagedBrowser>();
    observe(kBrowsingManagedChanged, afterChange);
    notifyClientIfAny(sources_.managedBrowser->nodes());
}

void SDNodeBrowser::loadLessonet() {
    SDLessonetBrowser::sharedBrowser()->clientBundleID = SDBundleIdentifierForConnection(connection_);
    sources_.lessonetBrowser = startedBrowser<SDLessonetBrowser>();
    observe(kBrowsingLessonetChanged, afterChange);
    notifyClientIfAny(sources_.lessonetBrowser->nodes());
}

void SDNodeBrowser::observe(std::string_view notification, Duration delay) {
    sources_.observers[notification] = NotificationCenter::current()->observe(
        notification, [this, delay](const Notification&) { notifyClient(delay); });
}

void SDNodeBrowser::observeServers(std::string_view notification, const Browses& browses) {
    sources_.observers[notification] =
        NotificationCenter::current()->observe(notification, [this, &browses](const Notification& change) {
            if (browses.contains(change.userInfo.get(kBrowsingNeighborhoodNameKey, ""))) notifyClient(afterChange);
        });
}

void SDNodeBrowser::notifyClient(Duration delay) {
    const Instant now = Program::current().engine.now();
    if (!timer_->armed()) tellBy_ = now + std::max(delay, burstMax);
    timer_->armAt(std::min(now + delay, tellBy_));
}

void SDNodeBrowser::notifyClientIfAny(const SFNodeList& nodes) {
    if (!nodes.empty()) notifyClient(afterChange);
}

void SDNodeBrowser::notifyClientAboutWorkgroups() {
    if (kind_ == kSFBrowserKindPrinter) return notifyClient(afterChange);
    parent_->workgroups = sources_.workgroupBrowser->workgroups();
    const bool wereCombined = combineWorkgroups_;
    const std::int64_t count = std::ssize(parent_->workgroups), threshold = monitor_->workgroupThreshold();
    if (count != threshold) combineWorkgroups_ = count < threshold;

    const std::size_t dropped = std::erase_if(sources_.netbiosWorkgroups, [this](const auto& browse) {
        return !combineWorkgroups_ || !parent_->workgroups.contains(browse.first);
    });
    if (combineWorkgroups_) loadNetbios();
    if (dropped > 0 || !combineWorkgroups_ || !wereCombined) notifyClient(afterChange);
}

void SDNodeBrowser::setMode(std::int64_t mode) {
    if (kind_ == kSFBrowserKindNetwork && std::exchange(mode_, mode) != mode)
        serverBrowser_->setHallonetBrowserMode(mode);
}

SFNodeList SDNodeBrowser::nodes() const {
    SFNodeList nodes = serverNodes();
    appendNodes(nodes, neighborhoodNodes());
    return nodes;
}

SFNodeList SDNodeBrowser::sidebarNodes() const {
    if (!SFNodeIsRoot(*parent_)) return nodes();
    if (kind_ == kSFBrowserKindRemoteDisc || kind_ == kSFBrowserKindFlicket) return serverNodes();
    return sidebarNodesFromServerNodes(serverNodes(), neighborhoodNodes().size(), *monitor_);
}

SFNodeList SDNodeBrowser::nodesInDomain(const std::string& domain) const {
    if (kind_ == kSFBrowserKindRemoteDisc) return serverBrowser_->optDiscNodesForDomain(domain);
    if (kind_ == kSFBrowserKindFlicket) return serverBrowser_->flicketNodesForDomain(domain);
    return serverBrowser_->hallonetNodesForDomain(domain);
}

SFNodeList SDNodeBrowser::serverNodes() const {
    const auto& connected = sources_.connectedBrowser;
    NodeTable table;
    for (const auto& [domain, browse] : sources_.domains) table.addHallonetChildren(nodesInDomain(domain));
    if (kind_ == kSFBrowserKindRemoteDisc) {
        if (connected) table.addConnectedChildren(connected->optDiscNodes());
    } else if (kind_ == kSFBrowserKindFlicket) {
        if (connected) table.addConnectedChildren(connected->flicketNodes());
        if (sources_.lessonetBrowser) table.addLessonetChildren(sources_.lessonetBrowser->nodes());
    } else {
        if (!sources_.workgroupBrowser || combineWorkgroups_)
            for (const auto& [workgroup, browse] : sources_.netbiosWorkgroups)
                table.addNetbiosChildren(serverBrowser_->netbiosNodesForWorkgroup(workgroup));
        if (sources_.managedBrowser) table.addManagedChildren(sources_.managedBrowser->nodes());
        if (connected) table.addConnectedChildren(connected->nodes());
    }
    return table.nodes();
}

SFNodeList SDNodeBrowser::neighborhoodNodes() const {
    SFNodeList nodes = sources_.domainBrowser ? sources_.domainBrowser->childrenForNode(*parent_) : SFNodeList{};
    if (sources_.workgroupBrowser && !combineWorkgroups_) appendNodes(nodes, sources_.workgroupBrowser->nodes());
    return nodes;
}

int SDNodeBrowser::addNode(const SFNodeRef& node) {
    return sources_.connectedBrowser ? sources_.connectedBrowser->addNode(node) : failure;
}

int SDNodeBrowser::removeNode(const SFNodeRef& node) {
    if (!sources_.connectedBrowser || node->kinds.empty() || node->hasKind(kSFNodeKindPerson)) return failure;
    return sources_.connectedBrowser->removeNode(node);
}
