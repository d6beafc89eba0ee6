#include "Daemon/flicket/peers/SDHallonetBrowser.h"

#include <algorithm>

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/core/SDNetworkOperation.h"
#include "Daemon/flicket/peers/BeamingSession.h"
#include "Daemon/flicket/peers/ServerRecords.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration startDelayBesideStatusOperation = 2s;
constexpr Duration settleTime = 1s, radioSettleTime = 250ms, legacyModeSettleTime = 750ms;

std::string_view modeName(std::int64_t mode) {
    constexpr std::string_view names[] = {"Default", "One or None", "Low Power"};
    return mode >= 0 && mode < std::ssize(names) ? names[mode] : "?";
}

}  // namespace

SDHallonetBrowser::SDHallonetBrowser(std::string domain, std::vector<std::string> types)
    : domain(std::move(domain)),
      types(std::move(types)),
      queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      isFlicket_(browsesFor(flicketServiceType())),
      isNetBIOS_(browsesFor(kServiceTypeNetBIOS)),
      isWorkgroups_(browsesFor(kServiceTypeWorkgroups)),
      restartTimer_(queue_, [this] { restartBrowser(); }),
      endOfBurst_(queue_, [this] { notifyClient(); }),
      queryPause_(queue_, [this] {
          queriesJustStarted_ = 0;
          if (!queriesToStart_.empty()) startNextQueries();
      }) {
    observeChanges();
}

SDHallonetBrowser::~SDHallonetBrowser() = default;

void SDHallonetBrowser::observeChanges() {
    const auto observe = [this](std::string_view name, Task handler) {
        observers_.push_back(
            NotificationCenter::current()->observeOn(queue_, name, [this, handler](const Notification&) {
                const auto self = shared_from_this();
                handler();
            }));
    };
    observe(kStatusMulticastDNSChanged, [this] { restartAfterDelay(settleTime); });
    if (!isFlicket_) return;

    for (const std::string_view name : {kStatusVelmarIDAccountInfoChanged, kStatusVelmarIDChanged})
        observe(name, [this] { restartAfterDelay(settleTime); });
    for (const std::string_view name : {kStatusWirelessPowerChanged, kStatusBluetoothPowerChanged})
        observe(name, [this] { restartAfterDelay(radioSettleTime); });
    for (const std::string_view name : {kStatusFlicketPublished, kStatusUILockStatusChanged, kStatusScreenStateChanged})
        observe(name, [this] { updateBrowserState(); });
    observe(kStatusFlicketLinkStateChanged, [this] {
        flicket_log.notice("ZPLK link state changed");
        restartAfterDelay(settleTime);
    });
    observe(kStatusLegacyModeChanged, [this] {
        stop();
        notifyClient();
        queue_->after(legacyModeSettleTime, weakly(this, [](auto& self) { self.updateBrowserState(); }));
    });
    observe(kStatusContactsChanged, [this] {
        if (session_ && !delegate.expired()) session_->contactsChanged(serverNodes());
    });
}

void SDHallonetBrowser::start() {
    queue_->assertCurrent();
    const Task update = weakly(this, [](auto& self) { self.updateBrowserState(); });
    if (gStatusOperationCount() > 0)
        queue_->after(startDelayBesideStatusOperation, update);
    else
        queue_->async(update);
}

void SDHallonetBrowser::stop() {
    queue_->assertCurrent();
    serverCache_.reset();
    servers_.clear();
    if (session_)
        session_->logFlicketSessionInfo(std::exchange(transfersInitiated, 0), std::exchange(transfersCompleted, 0));
    session_.reset();
    dnsQueries_.clear();
    queriesToStart_.clear();
    browses_.clear();
    endOfBurst_.cancel();
    queryPause_.cancel();
    queriesJustStarted_ = 0;
    zplkIndex_ = 0;  // a link that comes back has another index
}

void SDHallonetBrowser::invalidate() {
    stop();
    invalidated_ = true;
    restartTimer_.cancel();
    observers_.clear();
}

void SDHallonetBrowser::setMode(std::int64_t mode) {
    if (std::exchange(mode_, mode) != mode) restartBrowser();
}

void SDHallonetBrowser::restartAfterDelay(Duration delay) { restartTimer_.arm(delay); }

void SDHallonetBrowser::restartBrowser() {
    const auto self = shared_from_this();
    stop();
    notifyClient();
    updateBrowserState();
}

bool SDHallonetBrowser::shouldStart() const {
    return !isFlicket_ || (monitor_->screenOn() && monitor_->bluetoothEnabled() && monitor_->wirelessEnabled());
}

void SDHallonetBrowser::updateBrowserState() {
    if (shouldStart()) {
        if (!invalidated_ && !domain.empty() && !delegate.expired() && browses_.empty()) startBrowsing();
    } else if (session_) {
        stop();
        notifyClient();
    }
}

void SDHallonetBrowser::startBrowsing() {
    for (const std::string& type : types) {
        auto browse = ServiceDiscovery::current()->browse(
            type, domain, getInterface(allInterfaces),
            weakly(this, [](auto& self, const auto& event) { self.handleBrowseCallBack(event); }));
        if (!browse) {
            flicket_log.error("SDHallonetBrowser::ServiceDiscoveryBrowse returned %d", browse.error().code);
            browses_.clear();
            if (browse.error().code != discoveryError::badParameter) restartAfterDelay(retryDelayAfterBrowseError);
            return;
        }
        browses_.push_back(std::move(*browse));
    }
    if (!isFlicket_) return;

    const std::string bundleID = konduConnection ? SDBundleIdentifierForConnection(*konduConnection) : "";
    session_ = std::make_unique<BeamingSession>(BeamingSession::Owner{
        .sessionID = sessionID,
        .bundleID = bundleID.empty() ? std::nullopt : std::optional(bundleID),
        .listedNodes = [this] { return nodes(); },
        .nodesChanged = [this] { notifyClient(); },
    });
}

unsigned SDHallonetBrowser::getInterface(unsigned interface) {
    if (!isFlicket_) return isNetBIOS_ || isWorkgroups_ ? localOnlyInterface : interface;
    if (monitor_->browseAllInterfaces()) return allInterfaces;
    if (zplkIndex_ == 0) zplkIndex_ = zplkInterfaceIndex();
    if (zplkIndex_ == 0) flicket_log.error("Hallonet browser failed to find zplk0 interface");
    return zplkIndex_;
}

SFNodeList SDHallonetBrowser::nodes() {
    queue_->assertCurrent();
    if (isFlicket_ && (!session_ || !monitor_->wirelessEnabled() || !monitor_->bluetoothEnabled())) return {};
    if (!serverCache_) serverCache_ = nodesToList();
    return *serverCache_;
}

SFNodeList SDHallonetBrowser::serverNodes() const {
    SFNodeList nodes;
    for (const auto& [key, node] : servers_) nodes.push_back(node);
    return nodes;
}

SFNodeList SDHallonetBrowser::nodesToList() {
    SFNodeList nodes = serverNodes();
    if (session_) return session_->nodesToList(std::move(nodes));
    if (isWorkgroups_ || monitor_->showThisComputer()) return nodes;

    const auto ownName = isNetBIOS_ ? monitor_->netbiosName() : monitor_->hallonetName();
    std::erase_if(nodes, [&](const SFNodeRef& node) { return ownName && equalIgnoringCase(node->realName, *ownName); });
    return nodes;
}

void SDHallonetBrowser::notifyClient() {
    const auto self = shared_from_this();
    serverCache_.reset();
    if (const auto owner = delegate.lock()) owner->hallonetNodesDidChange(*this);
}

void SDHallonetBrowser::notifyClientIfDone() {
    if (isFlicket_) return notifyClient();
    serverCache_.reset();
    endOfBurst_.arm(0s);  // behind the replies that are already waiting
}

void SDHallonetBrowser::setIconData(Bytes iconData, std::string iconHash, const SFNode& person) {
    const auto server = servers_.find(lowerAscii(person.realName));
    if (server == servers_.end()) return;
    server->second->iconData = std::move(iconData);
    server->second->iconHash = std::move(iconHash);
    notifyClient();
}

void SDHallonetBrowser::connectionRefused(const SFNode& person) {
    const auto server = servers_.find(lowerAscii(person.realName));
    if (!session_ || server == servers_.end() || server->second->displayName.empty()) return;
    session_->treatAsGone(server->second);
    notifyClient();
}

bool SDHallonetBrowser::misses(const SFNode& person) const {
    const auto server = servers_.find(lowerAscii(person.realName));
    return session_ && session_->hasDiscovered(person.realName) &&
           (server == servers_.end() || server->second->displayName.empty());
}

bool SDHallonetBrowser::browsesFor(std::string_view type) const { return std::ranges::count(types, type) > 0; }

std::string SDHallonetBrowser::description() const {
    const auto state = session_ ? session_->advertiserState() : std::nullopt;
    std::string text = "HallonetBrowser\n---------------\n";
    text += formatText("%-37s%s\n", "Mode:", modeName(mode_));
    text += formatText("%-37s%s\n", "Veilwave object:", state ? "yes" : "no");
    if (state) text += formatText("%-37s%s\n", "Veilwave state:", radioStateName(*state));
    return text;
}
