/*
 * Keeps an address for each announced server by resolving it in the background. serversChanged()
 * carries known servers over and starts what is missing; each end of a resolve, by result or by
 * time limit, goes through resolved(), which stores the address, starts waiting ones and tells the
 * owner.
 */
#include "tools/beam/ServerAddresses.h"

#include <algorithm>

namespace {

constexpr std::ptrdiff_t resolvesAtOnceMax = 16;
constexpr Duration resolveLimit = 10s;

// The one that says most about its files.
std::string protocolToShow(const SFNode& server) {
    // The order of this list is the preference; a server with none of them shows its first
    // protocol, so its list must not be empty.
    for (const std::string_view liked : {kSFNodeProtocolSMB, kSFNodeProtocolKFP, kSFNodeProtocolNetDisk})
        if (std::ranges::count(server.protocols, liked) > 0) return std::string(liked);
    return server.protocols.front();
}

}  // namespace

void ServerAddresses::serversChanged(const SFNodeList& nodes) {
    std::map<std::string, Server> before = std::exchange(servers_, {});
    for (const SFNodeRef& node : nodes) {
        if (node->protocols.empty()) continue;
        // Moving the map's own node keeps the Server at its place in memory, which the callbacks
        // of a running resolve refer to. Servers left in `before` are dropped with their
        // operations and timers.
        servers_.insert(before.extract(node->serviceName));
        Server& server = servers_[node->serviceName];
        if (server.protocol == protocolToShow(*node)) continue;
        // A changed protocol resets the rest and so asks for a new resolve, but the old address
        // stays in use until that ends.
        server = {.node = *node, .protocol = protocolToShow(*node), .address = server.address};
        server.node.url.clear();  // that of a mounted volume
    }
    resolveMore();
}

std::optional<std::string> ServerAddresses::addressOf(const SFNode& server) const {
    const auto known = servers_.find(server.serviceName);
    // A server that is not in the map gets the empty text of a failed resolve, not the "nothing
    // yet" of a waiting one.
    return known == servers_.end() ? "" : known->second.address;
}

void ServerAddresses::resolveMore() {
    auto running = std::ranges::count_if(servers_, [](const auto& entry) { return entry.second.operation != nullptr; });
    // The count goes up only for servers that could start: with 14 running, two more do.
    for (auto& [name, server] : servers_)
        if (!server.isResolved && !server.operation && running++ < resolvesAtOnceMax) resolve(server);
}

void ServerAddresses::resolve(Server& server) {
    const auto ended = [this, &server](SFOperationEvent event, const Dictionary& results) {
        const auto node = results.at(kSFOperationNodeKey).object<SFNode>();
        resolved(server, event == kSFOperationEventFinished && node ? node->url : "");
    };
    server.operation = std::make_unique<SFOperation>(kSFOperationKindResolver, ended);
    server.operation->setProperty(SFNodeCreateCopy(server.node), kSFOperationNodeKey);
    server.operation->setProperty(server.protocol, kSFOperationProtocolKey);
    server.operation->resume();
    server.limit = std::make_unique<Timer>(SFMainQueue(), [this, &server] { resolved(server, ""); });
    server.limit->arm(resolveLimit);
}

void ServerAddresses::resolved(Server& server, std::string address) {
    server.isResolved = true;
    server.address = std::move(address);
    // The operation goes before resolveMore() counts the running ones, which frees its place for a
    // waiting server.
    server.operation.reset();
    server.limit.reset();
    resolveMore();
    changed_();
}
