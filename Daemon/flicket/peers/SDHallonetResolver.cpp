#include "Daemon/flicket/peers/SDHallonetResolver.h"

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"

namespace {

bool servesFiles(std::string_view protocol) {
    return protocol != kSFNodeProtocolFlicket && protocol != kSFNodeProtocolOptDisc && protocol != kSFNodeProtocolVNC;
}

}  // namespace

std::string describeInterface(unsigned index) {
    if (index == allInterfaces) return "all interfaces";
    return SDInterfaceNameForIndex(static_cast<int>(index)).value_or(std::to_string(index));
}

SDHallonetResolver::SDHallonetResolver(std::string name, std::string type, std::string domain, std::string path,
                                       Timeout timeout)
    : name(std::move(name)),
      type(std::move(type)),
      domain(std::move(domain)),
      path(std::move(path)),
      timeout_(timeout),
      timer_(Program::current().mainQueue, [this] { notifyClient(codeWhenTimerFires_); }) {}

void SDHallonetResolver::resolve() {
    Program::current().mainQueue->assertCurrent();
    if (resolve_ || timer_.armed()) return;

    auto started = ServiceDiscovery::current()->resolve({name, type, domain}, chooseInterface(),
                                                        [this](const auto& reply) { handleReply(reply); });
    if (!started) {
        flicket_log.error("SDHallonetResolver::ServiceDiscoveryResolve returned %d", started.error().code);
        codeWhenTimerFires_ = static_cast<int>(started.error().code);
        return timer_.arm(0s);
    }
    resolve_ = std::move(*started);
    codeWhenTimerFires_ = discoveryError::timeout;
    if (timeout_ == Timeout::limited) timer_.arm(timeLimit);
}

void SDHallonetResolver::cancel() {
    resolve_.cancel();
    timer_.cancel();
}

unsigned SDHallonetResolver::chooseInterface() const {
    if (type != flicketServiceType()) return allInterfaces;
    unsigned interface = allInterfaces;
    if (!SDStatusMonitor::sharedMonitor()->enableDemoMode()) {
        interface = zplkInterfaceIndex();
        if (interface == allInterfaces) flicket_log.error("Hallonet resolver failed to find zplk0 interface");
    }
    flicket_log.notice("Hallonet resolving %@ over %{public}@", name, describeInterface(interface));
    return interface;
}

void SDHallonetResolver::handleReply(const Result<ResolvedService>& reply) {
    if (!reply) return notifyClient(static_cast<int>(reply.error().code));

    const auto protocol = getProtocolForServiceType(type);
    if (!protocol) return flicket_log.error("Resolved a Hallonet server with unknown protocol");
    const std::string interface = describeInterface(reply->interface);
    if (protocol == kSFNodeProtocolFlicket && !SDStatusMonitor::sharedMonitor()->browseAllInterfaces() &&
        reply->interface != zplkInterfaceIndex())
        return flicket_log.notice("Ignoring Hallonet resolve of %@ over %{public}@", name, interface);
    flicket_log.notice("Hallonet resolved %@ over %{public}@", name, interface);

    hostName = copyRemoveTrailingDot(reply->hostName);
    portNumber = reply->port;
    addresses_ = reply->addresses;
    if (const auto given = reply->txt.find("path"); path.empty() && given != reply->txt.end()) path = given->second;
    url_ = createURL({.protocol = *protocol, .host = hostName, .port = portNumber, .path = path});
    if (servesFiles(*protocol)) SDStatusMonitor::sharedMonitor()->setServerNameForHost(name, hostName);
    notifyClient(0);
}

void SDHallonetResolver::notifyClient(int code) {
    cancel();
    error_ = code;
    if (const Delegate delegate = delegate_) delegate(*this);
}
