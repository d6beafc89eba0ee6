#include "Daemon/browsing/shares/SDSharePointBrowser.h"

#include <algorithm>

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/ServiceURLs.h"
#include "Daemon/status/FileHelpers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Device.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration sessionCheckInterval = 5s;

std::optional<std::string> instanceNameFor(std::string_view name, std::string_view protocol, std::string_view domain) {
    return SDServiceInstanceName(name, getServiceTypeForProtocol(protocol).value_or(""), domain, Escape::yes);
}

}  // namespace

struct SDSharePointBrowser::Registry : std::map<std::string, std::shared_ptr<SDSharePointBrowser>> {};

std::shared_ptr<SDSharePointBrowser> SDSharePointBrowser::make(std::string protocol, int authType,
                                                               std::uint64_t flags) {
    const std::shared_ptr<SDSharePointBrowser> browser(new SDSharePointBrowser(std::move(protocol), authType, flags));
    Program::current().shared<Registry>()->emplace(browser->browserID, browser);
    return browser;
}

std::shared_ptr<SDSharePointBrowser> SDSharePointBrowser::browserForID(const std::string& browserID) {
    const auto registry = Program::current().shared<Registry>();
    return registry->contains(browserID) ? registry->at(browserID) : nullptr;
}

SDSharePointBrowser::SDSharePointBrowser(std::string protocol, int authType, std::uint64_t flags)
    : browserID(Device::current().random.uuid().text()),
      authType(authType),
      protocol(std::move(protocol)),
      monitor_(SDStatusMonitor::sharedMonitor()),
      flags_(flags) {}

SDSharePointBrowser::~SDSharePointBrowser() {
    if (remoteDisc_) remoteDisc_->stop();
}

void SDSharePointBrowser::setHallonetInfo(std::string serverName, std::string domain, ResolveService resolveService) {
    serverName_ = std::move(serverName);
    neighborhood_ = std::move(domain);
    resolveService_ = resolveService;
    const auto host = instanceNameFor(serverName_, protocol, neighborhood_);
    serverURL = serviceURL_ = host ? createURL({.protocol = protocol, .host = *host}) : "";
}

void SDSharePointBrowser::setNetbiosName(std::string serverName) {
    serverName_ = std::move(serverName);
    serverURL = createURL({.protocol = kSFNodeProtocolSMB, .host = serverName_});
}

void SDSharePointBrowser::start() {
    const std::shared_ptr<Queue> queue = Program::current().mainQueue;
    queue->assertCurrent();
    const auto center = NotificationCenter::current();
    const auto changed =
        weakly(this, [](SDSharePointBrowser& self, const Notification&) { self.mountPointsChanged(); });
    observers_.push_back(center->observe(kStatusMountPointsChanged, changed));
    if (protocol == kSFNodeProtocolOptDisc)
        observers_.push_back(center->observe(kStatusOptDiscMountPointsChanged, changed));

    if (resolveService_ == ResolveService::no)
        return queue->async(weakly(this, std::mem_fn(&SDSharePointBrowser::openSession)));
    resolver_.emplace(serverName_, std::string(getServiceTypeForProtocol(protocol).value_or("")), neighborhood_, "",
                      SDHallonetResolver::Timeout::none);
    resolver_->setDelegate(weakly(this, std::mem_fn(&SDSharePointBrowser::hallonetResolverDidChange)));
    resolver_->resolve();
}

void SDSharePointBrowser::hallonetResolverDidChange(const SDHallonetResolver& resolver) {
    if (resolver.error() != 0) return setError(-1, failed);
    hostName = resolver.hostName;
    portNumber = resolver.portNumber;
    serverURL = resolver.url();
    openSession();
}

void SDSharePointBrowser::openSession() {
    setError(0, flags_ & askServerFirst ? openingToAsk : opening);
    if (serverURL.empty()) {
        browser_log.error("SDSharePointBrowser::openSession URL is NULL");
        setError(-1, failed);
    } else if (protocol == kSFNodeProtocolKFP || protocol == kSFNodeProtocolSMB) {
        openNetAuthSession();
    } else if (protocol == kSFNodeProtocolNetDisk) {
        queries_.empty() ? startTXTRecordMonitor(protocol) : openNetAuthSession();
    } else if (protocol == kSFNodeProtocolOptDisc) {
        shouldNotify_ = true;
        startTXTRecordMonitor(protocol);
    } else {
        enumerateShares();
    }
}

void SDSharePointBrowser::startTXTRecordMonitor(const std::string& networkProtocol) {
    if (queries_.contains(networkProtocol)) return;
    auto query = ServiceDiscovery::current()->followTxtRecord(
        {serverName_, std::string(*getServiceTypeForProtocol(networkProtocol)), neighborhood_}, allInterfaces,
        weakly(this, [networkProtocol](auto& self, const auto& txt) { self.txtRecordCallBack(networkProtocol, txt); }));
    if (!query)
        return browser_log.error("SDSharePointBrowser::ServiceDiscoveryQueryRecord returned %d", query.error().code);
    queries_[networkProtocol].service = std::move(*query);
}

void SDSharePointBrowser::txtRecordCallBack(const std::string& networkProtocol, const Result<TxtRecord>& txt) {
    if (txt.error().is(discoveryError::domain, discoveryError::notRunning)) return queries_.clear();
    if (!txt) return browser_log.error("SDSharePointBrowser::txtRecordCallBack returned %d", txt.error().code);
    queries_.at(networkProtocol).recordData = *txt;
    buildShares(ParseTXT::yes);
    finishTXTAnswer();
}

void SDSharePointBrowser::finishTXTAnswer() {
    if (protocol == kSFNodeProtocolOptDisc) {
        error_ = 0;
    } else if (protocol == kSFNodeProtocolNetDisk && isPartialVolumeList()) {  // only the file server knows them all
        serverURL = netAuthURL();
        buildShares(ParseTXT::no);
        protocol = netAuthProtocol().value_or("");
        return openNetAuthSession();
    } else if (!isPartialVolumeList()) {
        if (std::exchange(protocol, kSFNodeProtocolNetDisk) != kSFNodeProtocolNetDisk) buildShares(ParseTXT::yes);
        openNetAuthSession();
    }
    if (shouldNotify_) notifyDelegate();
}

void SDSharePointBrowser::buildShares(ParseTXT parse) {
    if (parse == ParseTXT::yes && !isPartialVolumeList())
        for (const auto& [networkProtocol, query] : queries_)
            if (query.recordData) parseTXTRecord(networkProtocol, *query.recordData);
    if (!(flags_ & askServerFirst) || !askFirst_ || remoteDisc_) return;
    remoteDisc_.emplace(serviceURL_, askDevice_,
                        weakly(this, std::mem_fn(&SDSharePointBrowser::remoteDiscStatusDidChange)));
    remoteDisc_->askServer();
}

void SDSharePointBrowser::parseTXTRecord(const std::string& networkProtocol, const TxtRecord& txt) {
    DiskRecord record(txt);
    passwordOnly_ = record.passwordOnly;
    askFirst_ = record.system && (record.system->flags & DiskRecord::askFirst);
    askDevice_ = record.disks.empty() ? "" : record.disks.front().diskID;
    const bool countChanged = record.system && record.system->changeCount != changeCount_;
    if (record.system) {
        diskFlags_ = record.system->flags;
        changeCount_ = record.system->changeCount;
    }

    if (networkProtocol == kSFNodeProtocolOptDisc) {
        judgeRemoteDisc(hasMountedVolume(networkProtocol), std::move(record.disks));
        if (remoteDisc_ && countChanged) remoteDisc_->countChanged();
    } else if (!userName.empty()) {
        if (!record.disks.empty() && !passwordOnly_ && connectionState_ == granted)
            record.disks.push_back({.name = userName});  // the user's own folder
        addSharesToCache(record.disks, networkProtocol);
    }
}

void SDSharePointBrowser::judgeRemoteDisc(bool isMounted, std::vector<DiskRecord::Disk> disks) {
    if (std::exchange(sharesMounted_, isMounted) && !isMounted) {  // the owner's consent ends with the last volume
        flags_ &= ~askServerFirst;
        askStatus_.reset();
        askToken_.reset();
    }
    const bool hasAccess = isMounted || askToken_;
    if (!askFirst_)
        connectionState_ = listedWithoutAsking;
    else if (askStatus_ == SDRemoteDisc::accepted || (!askStatus_ && hasAccess))
        connectionState_ = granted;
    else if (askStatus_ == SDRemoteDisc::declined)
        connectionState_ = declined;
    else if (!askStatus_ && !(flags_ & askServerFirst))
        connectionState_ = mustAsk;
    if (!askFirst_ || hasAccess) addSharesToCache(disks, kSFNodeProtocolOptDisc);
}

bool SDSharePointBrowser::hasMountedVolume(std::string_view networkProtocol) const {
    const auto hasVolumeOf = [&](std::string_view name) {
        return std::ranges::any_of(networkProtocol == kSFNodeProtocolOptDisc
                                       ? monitor_->optDiscMountPointsForServer(name)
                                       : monitor_->mountPointsForServer(name),
                                   [](const Path& path) { return SDVolumeNameForMountPoint(path).has_value(); });
    };
    const auto service = netServiceOf(serverURL);
    return hasVolumeOf(serverName_) || (service && hasVolumeOf(service->name));
}

void SDSharePointBrowser::remoteDiscStatusDidChange(const SDRemoteDisc& disc) {
    askStatus_ = disc.askStatus;
    askToken_ = disc.askToken;
    buildShares(ParseTXT::yes);
    notifyDelegate();
}

void SDSharePointBrowser::mountPointsChanged() {
    if (!queries_.empty() && (connectionState_ == listedWithoutAsking || connectionState_ == granted)) {
        buildShares(ParseTXT::yes);
        notifyDelegate();
    } else if (sharePoints) {
        enumerateShares();
    }
}

void SDSharePointBrowser::stop() {
    if (destroyTimer_) return;
    const auto check = weakly(this, [](SDSharePointBrowser& self, const auto&...) { self.checkNetAuthSession(); });
    observers_.clear();
    observers_.push_back(NotificationCenter::current()->observe(kBrowsingNetAuthSessionDone, check));
    destroyTimer_.emplace(Program::current().mainQueue, check).arm(0s);
}

// The registry's reference may be the last but for that of the callback which has led here.
void SDSharePointBrowser::checkNetAuthSession() {
    const auto session = URLMountSession();
    if (session && Program::current().shared<NetAuthSessions>()->netAuthSessionRetainCount(*session) > 0)
        return destroyTimer_->arm(sessionCheckInterval);
    observers_.clear();
    destroyTimer_->cancel();
    Program::current().shared<Registry>()->erase(browserID);
}

void SDSharePointBrowser::setError(int error, ConnectionState state) {
    error_ = error;
    connectionState_ = state;
    notifyDelegate();
}

void SDSharePointBrowser::notifyDelegate() {
    if (const Delegate owner = delegate) owner(*this, error_);
}

std::optional<std::string_view> SDSharePointBrowser::netAuthProtocol() const {
    std::string_view liked[] = {kSFNodeProtocolKFP, kSFNodeProtocolSMB};
    if (isPartialVolumeList()) std::ranges::reverse(liked);
    const auto offered = std::ranges::find_first_of(liked, protocols, std::equal_to());
    return offered == std::end(liked) ? std::nullopt : std::optional(*offered);
}

std::string SDSharePointBrowser::netAuthURL() const {
    const auto scheme = netAuthProtocol();
    if (!scheme) return {};
    const SplitURL server = splitURL(serverURL);
    const auto service = netServiceOf(serverURL);
    const auto fullName = service ? instanceNameFor(service->name, *scheme, service->domain) : std::nullopt;
    return createURL({.protocol = *scheme, .host = fullName.value_or(server.host), .port = server.port});
}

void SDSharePointBrowser::setProtocolUserName() {
    const std::string scheme = splitURL(serverURL).scheme;
    userName = scheme == "http" ? "WebDAV" : upperAscii(scheme);
}

Dictionary SDSharePointBrowser::sharePointsFromMountPoints(const std::vector<Path>& mountPoints) {
    Dictionary table;
    for (const Path& mountPoint : mountPoints)
        if (SDVolumeNameForMountPoint(mountPoint)) table[mountPoint.filename().native()] = Dictionary();
    return table;
}
