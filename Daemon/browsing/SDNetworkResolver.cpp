#include "Daemon/browsing/SDNetworkResolver.h"

#include "Daemon/flicket/peers/DomainLabels.h"
#include "Daemon/status/PercentEscapes.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

namespace {

// Without their escapes; empty where the URL has none.
struct SplitURL {
    std::string scheme, host, path;
};

SplitURL splitURL(std::string_view url) {
    constexpr std::string_view separator = "://";
    const std::size_t schemeEnd = url.find(separator);
    if (schemeEnd == url.npos) return {};
    std::string_view rest = url.substr(schemeEnd + separator.size());
    rest = rest.substr(0, rest.find_first_of("?#"));
    const std::size_t pathStart = std::min(rest.find('/'), rest.size());
    std::string_view host = rest.substr(0, pathStart);
    if (const std::size_t at = host.rfind('@'); at != host.npos) host.remove_prefix(at + 1);
    return {std::string(url.substr(0, schemeEnd)), percentUnescaped(host.substr(0, host.find(':'))).value_or(""),
            percentUnescaped(rest.substr(pathStart)).value_or("")};
}

// For a host such as "Den._optdisc._tcp.local".
std::optional<ServiceInstance> netServiceOf(std::string_view url) {
    const auto domain = SDDomainFromNetServiceURL(url);
    const std::string host = splitURL(url).host;
    std::string labels[3];  // the name, and the two of the type
    std::optional<std::string_view> rest = host;
    for (std::string& label : labels)
        if (rest) rest = GetNextLabel(*rest, label);
    if (!domain || !rest) return {};
    return ServiceInstance{labels[0], labels[1] + '.' + labels[2] + '.', *domain};
}

}  // namespace

int SDNetworkResolver::start() {
    if (protocol.empty()) protocol = SDDefaultProtocolForNode(*node_).value_or("");
    if (protocol.empty()) return cannotResolve;

    if (protocol == kSFNodeProtocolOptDisc) {
        if (const auto service = netServiceOf(node_->url)) {
            resolve(*service, {});
        } else if (!node_->domain.empty() && !node_->serviceName.empty()) {
            resolve({node_->serviceName, std::string(*getServiceTypeForProtocol(protocol)), node_->domain},
                    SFNodeIsSharePoint(*node_) ? node_->realName : "");
        } else if (node_->url.empty()) {
            browser_log.error("Attempted to resolve a server with no URL");
            return cannotResolve;
        }
    }
    if (!resolver_)
        Program::current().mainQueue->async(
            lifetime_.guard([this] { notifyClientAboutResolve(node_->url.empty() ? failed : resolved); }));
    return resolved;
}

void SDNetworkResolver::stop() {
    resolver_.reset();
    lifetime_.reset();
}

void SDNetworkResolver::resolve(const ServiceInstance& service, std::string path) {
    resolver_.emplace(service.name, service.type, service.domain, std::move(path), SDHallonetResolver::Timeout::none);
    resolver_->setDelegate([this](const SDHallonetResolver& resolver) { hallonetResolverDidChange(resolver); });
    resolver_->resolve();
}

void SDNetworkResolver::hallonetResolverDidChange(const SDHallonetResolver& resolver) {
    if (resolver.error() != 0) {
        browser_log.error("SDNetworkResolver::hallonetCallBack returned %d", resolver.error());
        return notifyClientAboutResolve(failed);
    }
    if (node_->url.empty()) {
        node_->portNumber = resolver.portNumber;
        node_->hostName = resolver.hostName;
        node_->path = resolver.path;
        node_->url = resolver.url();
    } else if (const SplitURL old = splitURL(node_->url); !old.scheme.empty() && !old.path.empty()) {
        node_->url = createURL(
            {.protocol = old.scheme, .host = resolver.hostName, .port = resolver.portNumber, .path = old.path});
    }
    notifyClientAboutResolve(resolved);
}

void SDNetworkResolver::notifyClientAboutResolve(Status status) {
    Dictionary results{{kSFOperationNodeKey, node_}, {kSFOperationProtocolKey, protocol}};
    if (flags) results[kSFOperationFlagsKey] = *flags;
    if (status != resolved) results[kSFOperationErrorKey] = archive(Error{std::string(SFNodeErrorDomain), status});
    stop();
    notifyDelegate(status == resolved ? kSFOperationEventFinished : kSFOperationEventErrorOccurred, results);
}
