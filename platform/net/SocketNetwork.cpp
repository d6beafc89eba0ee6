/*
 * Listens and connects with non-blocking TCP sockets and reports the outcome on the caller's
 * queue. An Acceptor waits until its socket is readable, takes one connection and arms its watch
 * again. A Connector goes through the addresses of a looked-up host one by one until a connection
 * stands or none is left. Both hand a finished socket over as a stream with its two addresses, and
 * both live through the subscription that the caller holds, so dropping it ends the work.
 */
#include "platform/net/SocketNetwork.h"

#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>

#include "platform/net/SocketAddress.h"
#include "platform/queues/Program.h"
#include "platform/streams/SocketStream.h"

namespace {

constexpr Duration acceptPause = 100ms;  // while the process is out of descriptors

void setOption(const Descriptor& socket, int level, int option, int value) {
    setsockopt(socket.get(), level, option, &value, sizeof value);
}

// An empty interface leaves the socket unbound. A name that does not exist is reported as an
// address that is not available, so listen() and connect() fail alike for it.
Result<Descriptor> openSocket(int family, const std::string& interface) {
    Descriptor opened(socket(family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!opened) return errnoError(errno, "socket");
    setOption(opened, IPPROTO_TCP, TCP_NODELAY, 1);  // accepted sockets inherit it
    if (!interface.empty() && setsockopt(opened.get(), SOL_SOCKET, SO_BINDTODEVICE, interface.data(), interface.size()))
        return errnoError(errno == ENODEV ? EADDRNOTAVAIL : errno, interface);
    return opened;
}

// Calls a member of `owner` on his queue, once for each arm().
template <class T>
std::unique_ptr<Watch> watchOn(const std::shared_ptr<Queue>& queue, Descriptor socket, Watch::Event event, T* owner,
                               void (T::*handler)()) {
    // Returning false leaves the watch unarmed until the next arm(). Otherwise a socket that stays
    // readable would queue further tasks before the first one has run.
    return queue->engine.watch(std::move(socket), event, [queue, task = weakly(owner, std::mem_fn(handler))] {
        queue->async(task);
        return false;
    });
}

// A listening socket. Lives on its queue.
class Acceptor : public std::enable_shared_from_this<Acceptor> {
public:
    Acceptor(std::shared_ptr<Queue> queue, Network::Accepted accepted)
        : queue_(std::move(queue)), accepted_(std::move(accepted)) {}

    void start(Descriptor socket) {
        watch_ = watchOn(queue_, std::move(socket), Watch::Event::readable, this, &Acceptor::acceptOne);
        watch_->arm();
    }

    // The port is free at once, though the watch may close its descriptor later.
    void stop() { shutdown(watch_->descriptor(), SHUT_RDWR); }

private:
    void acceptOne() {
        SocketAddress remote;
        Descriptor socket(accept4(watch_->descriptor(), remote.get(), &remote.size, SOCK_NONBLOCK | SOCK_CLOEXEC));
        // With no descriptor left the waiting connection stays in the backlog and the socket stays
        // readable, so arming at once would spin. The two excluded errors mean just that the
        // connection has gone again, and need no pause.
        if (!socket && errno != EAGAIN && errno != ECONNABORTED) {
            queue_->after(acceptPause, weakly(this, [](Acceptor& self) { self.watch_->arm(); }));
            return;
        }
        watch_->arm();
        if (!socket) return;
        // Read before the socket is moved into the stream, since afterwards there is no descriptor
        // here to ask.
        const NetworkAddress local = SocketAddress::localEndOf(socket.get()).numeric();
        accepted_({makeSocketStream(queue_->engine, std::move(socket)), local, remote.numeric()});
    }

    const std::shared_ptr<Queue> queue_;
    const Network::Accepted accepted_;
    std::unique_ptr<Watch> watch_;
};

// An outgoing connection until it stands. Lives on its queue.
class Connector : public std::enable_shared_from_this<Connector> {
public:
    Connector(NetworkRoute route, std::shared_ptr<Queue> queue, Network::Connected connected)
        : route_(std::move(route)), queue_(std::move(queue)), connected_(std::move(connected)) {}

    void tryAddresses(Result<std::vector<SocketAddress>> found) {
        if (!found) return connected_(found.error());
        // Stored in reverse so that pop_back() yields the resolver's order: found A, B is kept as
        // B, A, and A is tried first.
        untried_.assign(found->rbegin(), found->rend());
        // This error is what the caller gets if the lookup succeeded with an empty list.
        tryNext(posixError(posix::hostUnreachable));
    }

private:
    // Starts the next address that can be started and returns; settled() comes back here if that
    // one fails later. Addresses that fail at once are passed over in the loop, and when none is
    // left the latest error is reported.
    void tryNext(Error lastError) {
        watch_.reset();
        while (!untried_.empty()) {
            remote_ = untried_.back();
            untried_.pop_back();
            const Result<void> begun = begin();
            if (begun) return;
            lastError = begun.error();
        }
        connected_(lastError);
    }

    // Success means that the attempt is under way, not that the connection stands; settled()
    // learns that.
    Result<void> begin() {
        socket_ = TRY(openSocket(remote_.storage.ss_family, route_.requiredInterface));
        if (::connect(socket_.get(), remote_.get(), remote_.size) != 0 && errno != EINPROGRESS)
            return errnoError(errno, "connect");
        // Comes after connect() because the socket has no chosen local address before it.
        if (takesForbiddenInterface()) return posixError(posix::networkUnreachable);
        // The watch owns the descriptor it is given, so it gets a duplicate. Both refer to the
        // same socket, and socket_ remains open for the stream when the watch is dropped.
        Descriptor watched(fcntl(socket_.get(), F_DUPFD_CLOEXEC, 0));
        if (!watched) return errnoError(errno, "connect");
        watch_ = watchOn(queue_, std::move(watched), Watch::Event::writable, this, &Connector::settled);
        watch_->arm();
        return {};
    }

    // The kernel cannot be told to avoid an interface, but the address it has chosen for us shows the way it takes.
    bool takesForbiddenInterface() const {
        if (route_.forbiddenInterface.empty()) return false;
        const std::string local = SocketAddress::localEndOf(socket_.get()).numeric().host;
        return std::ranges::any_of(SocketNetwork().interfaces(), [&](const NetworkInterface& interface) {
            return interface.name == route_.forbiddenInterface && std::ranges::count(interface.addresses, local) > 0;
        });
    }

    // A socket becomes writable when the attempt is decided either way, so SO_ERROR has to tell
    // success, 0, from failure.
    void settled() {
        int problem = 0;
        socklen_t size = sizeof problem;
        getsockopt(socket_.get(), SOL_SOCKET, SO_ERROR, &problem, &size);
        if (problem != 0) return tryNext(errnoError(problem, "connect"));
        watch_.reset();
        const NetworkAddress local = SocketAddress::localEndOf(socket_.get()).numeric();
        connected_(NetworkConnection{makeSocketStream(queue_->engine, std::move(socket_)), local, remote_.numeric()});
    }

    const NetworkRoute route_;
    const std::shared_ptr<Queue> queue_;
    const Network::Connected connected_;
    std::vector<SocketAddress> untried_;  // the next one last
    SocketAddress remote_;
    Descriptor socket_;
    std::unique_ptr<Watch> watch_;
};

}  // namespace

Result<Network::Listener> SocketNetwork::listen(std::uint16_t port, const std::string& interface,
                                                std::shared_ptr<Queue> queue, Accepted accepted) {
    // A throwaway socket shows whether the machine has IPv6; if so, one IPv6 socket serves both
    // families, otherwise IPv4 is used.
    const int family = openSocket(AF_INET6, {}) ? AF_INET6 : AF_INET;
    Descriptor socket = TRY(openSocket(family, interface));
    // Has to precede bind(), which would otherwise refuse the port while old connections on it are
    // still in TIME_WAIT.
    setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
    if (family == AF_INET6) setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0);
    const SocketAddress address = SocketAddress::any(family, port);
    if (bind(socket.get(), address.get(), address.size) != 0 || ::listen(socket.get(), SOMAXCONN) != 0)
        return errnoError(errno, "port " + std::to_string(port));

    // For port 0 the kernel has chosen a free one, so the caller learns the real number from the
    // bound socket.
    port = SocketAddress::localEndOf(socket.get()).numeric().port;
    const auto acceptor = std::make_shared<Acceptor>(std::move(queue), std::move(accepted));
    acceptor->start(std::move(socket));
    return Listener{port, Subscription([acceptor] { acceptor->stop(); })};
}

Subscription SocketNetwork::connect(const NetworkAddress& address, const NetworkRoute& route,
                                    std::shared_ptr<Queue> queue, Connected connected) {
    const auto connector = std::make_shared<Connector>(route, queue, std::move(connected));
    queue->program.background([address, route, queue, weak = connector->weak_from_this()] {
        queue->engine.blocking([&] {
            // The lookup stands in the capture list, so it runs here in the background, where it
            // may block, and just its result goes to the queue.
            queue->async([weak, found = SocketAddress::lookUp(address, route.requiredInterface)] {
                if (const auto held = weak.lock()) held->tryAddresses(found);
            });
        });
    });
    // The empty task exists for its capture: the lookup holds the connector weakly, so this
    // reference keeps the attempt alive and releasing it abandons the attempt.
    return Subscription([connector] {});
}

std::vector<NetworkInterface> SocketNetwork::interfaces() const {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return {};
    std::vector<NetworkInterface> found;
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        if (!(entry->ifa_flags & IFF_UP)) continue;
        auto interface = std::ranges::find(found, entry->ifa_name, &NetworkInterface::name);
        if (interface == found.end())
            interface = found.insert(found.end(), {entry->ifa_name, if_nametoindex(entry->ifa_name)});
        // An entry may have no address, or one of another family; its interface is then still
        // listed, just without that address.
        if (const sockaddr* address = entry->ifa_addr;
            address && (address->sa_family == AF_INET || address->sa_family == AF_INET6))
            interface->addresses.push_back(SocketAddress::copyOf(*address).numeric().host);
    }
    freeifaddrs(list);
    return found;
}
