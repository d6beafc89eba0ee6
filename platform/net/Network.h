#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/streams/Stream.h"
#include "platform/values/Result.h"

struct NetworkAddress {
    std::string host;  // a name, or an IPv4 or IPv6 address without brackets
    std::uint16_t port = 0;
    std::string scope;  // the interface of a link-local IPv6 address, by name or by index; else empty

    bool isIPv6() const { return host.find(':') != std::string::npos; }
    std::string text() const;  // "[fe80::1%zplk0]:8770"
    auto operator<=>(const NetworkAddress&) const = default;
};

struct NetworkInterface {
    std::string name;
    unsigned index = 0;
    std::vector<std::string> addresses;
};

// Which interfaces an outgoing connection may take. Empty names restrict nothing.
struct NetworkRoute {
    std::string requiredInterface;
    std::string forbiddenInterface;
};

struct NetworkConnection {
    std::unique_ptr<Stream> stream;  // not started
    NetworkAddress local, remote;    // numeric; a scope is given by name
};

inline constexpr std::string_view hostLookupErrorDomain = "HostLookup";  // a name has no address

// TCP as a program sees it: the machine's sockets, unless a test has published a host of a MemoryNetwork.
// For any thread. What a call returns is destroyed on the queue given to it; no callback comes after that.
class Network {
public:
    struct Listener {
        std::uint16_t port = 0;
        Subscription listening;
    };
    using Accepted = std::function<void(NetworkConnection)>;
    using Connected = std::function<void(Result<NetworkConnection>)>;

    static std::shared_ptr<Network> current();  // the running program's

    virtual ~Network() = default;

    // Listens for IPv4 and IPv6 on one interface, or without a name on all. With port 0 the system chooses one.
    // A port that is taken gives "address in use", an unknown interface "address not available".
    virtual Result<Listener> listen(std::uint16_t port, const std::string& interface, std::shared_ptr<Queue> queue,
                                    Accepted accepted) = 0;
    // Tries the host's addresses in turn. The time limit is the caller's.
    virtual Subscription connect(const NetworkAddress& address, const NetworkRoute& route, std::shared_ptr<Queue> queue,
                                 Connected connected) = 0;

    virtual std::vector<NetworkInterface> interfaces() const = 0;  // those that are up
    std::optional<unsigned> interfaceIndex(std::string_view name) const;
    std::optional<std::string> interfaceName(unsigned index) const;
    bool reachesOthers() const;  // whether any but the loopback interface has an address
};
