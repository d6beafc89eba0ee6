#include "Daemon/browsing/SDNetworkResolver.h"

#include "Daemon/browsing/ServiceURLs.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

int SDNetworkResolver::start() {
    if (!settleProtocol()) return cannotBegin;
    const bool isDisc = protocol == kSFNodeProtocolOptDisc;
    const bool namesService = !node_->domain.empty() && !node_->serviceName.empty();

    if (const auto service = netServiceOf(node_->url); service && isDisc) {
        resolve(*service, {});
    } else if (namesService && (isDisc || node_->url.empty())) {
        const auto type = getServiceTypeForProtocol(protocol);
        if (!type) {
            browser_log.error("Attempted to resolve a server with unknown protocol");
            return cannotBegin;
        }
        resolve({node_->serviceName, std::string(*type), node_->domain},
                SFNodeIsSharePoint(*node_) ? node_->realName : "");
    } else if (isDisc && node_->url.empty()) {
        browser_log.error("Attempted to resolve a server with no URL");
        return cannotBegin;
    } else {
        Program::current().mainQueue->async(
            lifetime_.guard([this] { notifyClientAboutResolve(node_->url.empty() ? failed : succeeded); }));
    }
    return succeeded;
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
    notifyClientAboutResolve(succeeded);
}

void SDNetworkResolver::notifyClientAboutResolve(Status status) {
    stop();
    report(status);
}
