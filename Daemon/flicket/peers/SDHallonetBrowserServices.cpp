#include "Daemon/flicket/peers/BeamingSession.h"
#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/SDHallonetBrowser.h"
#include "Daemon/flicket/peers/ServerRecords.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration deviceInfoTimeLimit = 30s;

// Service discovery compares each question with all that were asked just before it. A thousand at once would block it,
// and whoever calls it, for seconds.
constexpr int queriesAtOnceMax = 32;
constexpr Duration pauseBetweenQueries = 50ms;

std::pair<std::string, std::string> queryKey(const ServiceInstance& service) {
    return {lowerAscii(service.name), lowerAscii(service.type)};
}

ServiceInstance deviceInfoOf(const ServiceInstance& service) {
    return {service.name, std::string(kServiceTypeDeviceInfo), service.domain};
}

}  // namespace

void SDHallonetBrowser::handleBrowseCallBack(const Result<BrowseEvent>& event) {
    if (!event) {
        flicket_log.error("SDHallonetBrowser::handleBrowseCallBack returned %d", event.error().code);
        return restartAfterDelay(retryDelayAfterBrowseError);
    }
    const auto& [added, service, interface] = *event;
    const bool readable = isUtf8(service.name) && isUtf8(service.type) && isUtf8(service.domain);
    if (readable && (!isFlicket_ || (validFlicketID(service.name) && validFlicketInterface(interface)))) {
        if (added)
            addService(service, interface);
        else
            removeService(service);
    }
    notifyClientIfDone();
}

bool SDHallonetBrowser::validFlicketInterface(unsigned interface) const {
    return interface == zplkIndex_ || monitor_->browseAllInterfaces() ||
           (interface == allInterfaces && monitor_->showMeInTunnelhop());
}

void SDHallonetBrowser::addService(const ServiceInstance& service, unsigned interface) {
    const auto protocol = getProtocolForServiceType(service.type);
    if (!protocol && !isNetBIOS_ && !isWorkgroups_) return;

    SFNodeRef& node = servers_[lowerAscii(service.name)];
    if (!node) node = createNode(service, interface);
    if (protocol) SFNodeAddProtocol(*node, *protocol);
}

SFNodeRef SDHallonetBrowser::createNode(const ServiceInstance& service, unsigned interface) {
    const std::string key = lowerAscii(service.name);
    const SFNodeRef node = SFNodeCreate(key, key);
    node->domain = copyRemoveTrailingDot(service.domain);

    if (isNetBIOS_) {
        SFNodeAddKind(*node, kSFNodeKindNetbios);
        node->netbiosName = key;
        node->workgroup = node->domain;
        node->url = createURL({.protocol = kSFNodeProtocolSMB, .host = key});
        startRecordQuery(service, interface);
        return node;
    }
    if (isWorkgroups_) {
        SFNodeAddKind(*node, kSFNodeKindWorkgroup);
        node->workgroup = key;
        node->workgroups = {key};
        return node;
    }

    SFNodeAddKind(*node, kSFNodeKindHallonet);
    node->serviceName = service.name;
    if (getProtocolForServiceType(service.type) == kSFNodeProtocolFlicket && session_) {
        node->displayName.clear();  // hidden until a probe has named it
        SFNodeAddKind(*node, kSFNodeKindPerson);
        SFNodeAddKind(*node, kSFNodeKindUnknown);
        if (session_->found(*node, interface)) startRecordQuery(service, interface);
        return node;
    }

    node->displayName = node->realName = service.name;
    if (equalIgnoringCase(service.type, kServiceTypeOptDisc)) {
        SFNodeAddKind(*node, kSFNodeKindOptDisc);
        startRecordQuery(service, interface);
    } else if (mode_ != kSFBrowserModeOneOrNone) {
        startRecordQuery(deviceInfoOf(service), interface);
    }
    return node;
}

void SDHallonetBrowser::removeService(const ServiceInstance& service) {
    const auto server = servers_.find(lowerAscii(service.name));
    if (server == servers_.end()) return;
    SFNode& node = *server->second;
    if (const auto protocol = getProtocolForServiceType(service.type)) SFNodeRemoveProtocol(node, *protocol);
    if (!node.protocols.empty()) return;

    if (session_) session_->lost(node);
    std::erase_if(dnsQueries_, [&](const auto& query) { return query.first.first == server->first; });
    servers_.erase(server);
}

void SDHallonetBrowser::startRecordQuery(const ServiceInstance& service, unsigned interface) {
    queriesToStart_.emplace_back(service, interface);
    startNextQueries();
}

void SDHallonetBrowser::startNextQueries() {
    for (; queriesJustStarted_ < queriesAtOnceMax && !queriesToStart_.empty(); queriesToStart_.pop_front()) {
        const auto& [service, interface] = queriesToStart_.front();
        if (!servers_.contains(lowerAscii(service.name))) continue;
        ++queriesJustStarted_;
        followTxtRecord(service, interface);
    }
    if (!queryPause_.armed()) queryPause_.arm(pauseBetweenQueries);
}

void SDHallonetBrowser::followTxtRecord(const ServiceInstance& service, unsigned interface) {
    auto query = ServiceDiscovery::current()->followTxtRecord(
        service, getInterface(interface),
        weakly(this, [service](auto& self, const auto& txt) { self.handleQueryCallBack(service, txt); }));
    if (!query) {
        if (query.error().code != discoveryError::badParameter || monitor_->enableBugs())
            flicket_log.error("SDHallonetBrowser::ServiceDiscoveryQueryRecord returned %d", query.error().code);
        return;
    }
    const auto key = queryKey(service);
    RecordQuery& running = dnsQueries_[key] = {std::move(*query), nullptr};
    if (service.type != kServiceTypeDeviceInfo) return;
    running.timer = std::make_unique<Timer>(queue_, [this, key] { dnsQueries_.erase(key); });
    running.timer->arm(deviceInfoTimeLimit);
}

void SDHallonetBrowser::handleQueryCallBack(const ServiceInstance& service, const Result<TxtRecord>& txt) {
    if (!txt) return flicket_log.error("SDHallonetBrowser::handleQueryCallBack returned %d", txt.error().code);
    processTXTRecordUpdate(service, *txt);
    notifyClientIfDone();
}

void SDHallonetBrowser::processTXTRecordUpdate(const ServiceInstance& service, const TxtRecord& txt) {
    const SFNodeRef node = servers_.at(lowerAscii(service.name));  // a query ends with its node
    if (service.type == kServiceTypeDeviceInfo) {
        applyDeviceInfoRecord(*node, txt);
        dnsQueries_.erase(queryKey(service));
    } else if (isNetBIOS_) {
        applyNetBIOSRecord(*node, txt);
        dnsQueries_.erase(queryKey(service));
    } else if (node->hasKind(kSFNodeKindPerson)) {
        session_->txtRecordArrived(node, txtValue(txt, kFlicketTXTFlagsKey));
    } else {
        applyOptDiscRecord(*node, txt);
    }
}
