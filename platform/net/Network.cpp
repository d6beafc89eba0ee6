/*
 * Formats addresses, picks the program's network and answers questions about interfaces. The
 * lookups all go through the virtual interfaces(), so they hold for sockets and for simulated
 * hosts alike.
 */
#include "platform/net/Network.h"

#include <algorithm>

#include "platform/net/SocketNetwork.h"
#include "platform/queues/Program.h"

std::string NetworkAddress::text() const {
    // The scope belongs inside the brackets, so it is joined to the host before they are added.
    const std::string scoped = scope.empty() ? host : host + "%" + scope;
    return (isIPv6() ? "[" + scoped + "]" : scoped) + ":" + std::to_string(port);
}

std::shared_ptr<Network> Network::current() {
    Program& program = Program::current();
    if (auto published = program.find<Network>()) return published;
    return program.shared<SocketNetwork>();
}

// Asks anew at each call; an interface that is down is as unknown as one that does not exist.
std::optional<unsigned> Network::interfaceIndex(std::string_view name) const {
    for (const NetworkInterface& interface : interfaces())
        if (interface.name == name) return interface.index;
    return {};
}

std::optional<std::string> Network::interfaceName(unsigned index) const {
    for (const NetworkInterface& interface : interfaces())
        if (interface.index == index) return interface.name;
    return {};
}

bool Network::reachesOthers() const {
    return std::ranges::any_of(interfaces(), [](const NetworkInterface& interface) {
        return interface.name != "lo" && !interface.addresses.empty();
    });
}
