/*
 * Simulates TCP between named hosts without sockets. An attempt waits on the caller's queue, then
 * the shared World looks for a usable link and joins the hosts by a MemoryWire: one end goes to
 * the caller, the other through the listener's queue to its handler. Each Machine keeps its
 * switches, its ports and the wires that reach it. Attempts read this state when their delay is
 * over, so changes made meanwhile count. Nothing is locked, which is why the engine must not run
 * in parallel.
 */
#include "platform/net/MemoryNetwork.h"

#include <algorithm>
#include <map>
#include <set>

#include "platform/streams/MemoryStream.h"

namespace {

constexpr std::uint16_t firstChosenPort = 49152;
constexpr std::string_view loopback = "lo";

// Owned by the machine's map of ports; accepts under way hold it weakly, so erasing the entry ends
// the listening.
struct Port {
    std::string interface;
    std::shared_ptr<Queue> queue;
    Network::Accepted accepted;
};

// One machine's record of a connection. It stays after the wire has closed, so whether it is open
// must be asked of the wire.
struct Line {
    std::string interface;
    std::shared_ptr<MemoryWire> wire;
};

}  // namespace

struct MemoryNetwork::Machine {
    std::string name;
    std::vector<NetworkInterface> interfaces;  // each with one address
    std::set<std::string> down;
    bool refusing = false, ignoring = false, outOfPorts = false;
    std::map<std::uint16_t, std::shared_ptr<Port>> ports;
    std::uint16_t nextPort = firstChosenPort;
    std::vector<Line> lines;

    NetworkAddress addressOn(const NetworkInterface& link, std::uint16_t port) const {
        // Indexes count from 1 in list order, so index 2 is interfaces[1]. The link may be the
        // other machine's, as all machines have the same names and indexes.
        NetworkAddress address{interfaces[link.index - 1].addresses.front(), port};
        if (address.isIPv6()) address.scope = link.name;
        return address;
    }

    // After 65535 the number wraps to 0, which is skipped because it means "choose one"; ports
    // with a listener are skipped too.
    std::uint16_t choosePort() {
        while (nextPort == 0 || ports.contains(nextPort)) ++nextPort;
        return nextPort++;
    }

    // Calls the given member function on each wire, or only on those over one interface.
    void disturb(void (MemoryWire::*how)(), const std::string& onlyInterface = {}) {
        for (const Line& line : lines)
            if (onlyInterface.empty() || line.interface == onlyInterface) (*line.wire.*how)();
    }
};

struct MemoryNetwork::World {
    Engine& engine;
    Duration latency{};
    std::map<std::string, Machine> machines;
    int connectionsMade = 0;

    Machine& machine(const std::string& name) {
        // A map never moves its entries, so references to a machine stay valid as others are
        // added.
        const auto [entry, isNew] = machines.try_emplace(name, Machine{name});
        const std::string number = std::to_string(machines.size());
        if (isNew)
            entry->second.interfaces = {{std::string(loopback), 1, {"127.0.0.1"}},
                                        {"lan0", 2, {"192.0.2." + number}},
                                        {"zplk0", 3, {"fe80::" + number}}};
        return entry->second;
    }

    Result<NetworkConnection> connect(Machine& from, const NetworkAddress& address, const NetworkRoute& route) {
        std::string name = address.host;
        // The order matters: "phone.local." first loses its dot, then ".local".
        for (const std::string_view ending : {".", ".local"})
            if (name.ends_with(ending)) name.resize(name.size() - ending.size());

        // The error grows more exact as the search goes on: no such host, then unreachable once a
        // link matches but cannot be used, then whatever connectOver reports. A later unusable
        // link does not replace a refusal.
        Error error{std::string(hostLookupErrorDomain), 1, "no such host"};
        for (auto& [_, to] : machines)
            for (const NetworkInterface& link : to.interfaces) {
                const bool isLoopback = link.name == loopback;
                // Loopback leads only back to the same machine. It is first in the list, so a host
                // that calls itself by name tries it first.
                if (isLoopback && &to != &from) continue;
                if (name != to.name && name != link.addresses.front() && !(isLoopback && name == "localhost")) continue;
                if (mayTake(link, address, route) && !from.down.contains(link.name) && !to.down.contains(link.name)) {
                    // A refusal on one link does not end the search: a listener bound to "lan0" is
                    // still found by name after another link refused.
                    Result<NetworkConnection> made = connectOver(link, from, to, address.port);
                    if (made) return made;
                    error = made.error();
                } else if (error.domain == hostLookupErrorDomain) {
                    error = posixError(posix::networkUnreachable);
                }
            }
        return error;
    }

    static bool mayTake(const NetworkInterface& link, const NetworkAddress& address, const NetworkRoute& route) {
        // A scope may be a name or an index, so "zplk0" and "3" pick the same link.
        return (address.scope.empty() || address.scope == link.name || address.scope == std::to_string(link.index)) &&
               (route.requiredInterface.empty() || route.requiredInterface == link.name) &&
               route.forbiddenInterface != link.name;
    }

    Result<NetworkConnection> connectOver(const NetworkInterface& link, Machine& from, Machine& to,
                                          std::uint16_t number) {
        const auto found = to.ports.find(number);
        if (to.refusing || found == to.ports.end()) return posixError(posix::connectionRefused);
        const std::shared_ptr<Port>& port = found->second;
        if (!port->interface.empty() && port->interface != link.name) return posixError(posix::connectionRefused);

        MemoryWire::Ends ends = MemoryWire::connect(engine, {.latency = latency});
        // Both machines record the wire, so either can disturb it. A machine connected to itself
        // records it twice.
        for (Machine* end : {&from, &to}) end->lines.push_back({link.name, ends.wire});
        ++connectionsMade;
        const NetworkAddress caller = from.addressOn(link, from.choosePort()), called = to.addressOn(link, number);
        // A connection owns its stream and cannot be copied; the shared pointer lets the queued
        // task be copied all the same.
        const auto incoming =
            std::make_shared<NetworkConnection>(NetworkConnection{std::move(ends.second), called, caller});
        port->queue->async([weak = std::weak_ptr(port), incoming] {
            // If the listening has ended by now, the handler is not called and this end is
            // destroyed with the task.
            if (const auto listening = weak.lock()) listening->accepted(std::move(*incoming));
        });
        return NetworkConnection{std::move(ends.first), caller, called};
    }
};

class MemoryNetwork::Host final : public Network {
public:
    Host(std::shared_ptr<World> world, Machine& machine) : world_(std::move(world)), machine_(machine) {}

    Result<Listener> listen(std::uint16_t port, const std::string& interface, std::shared_ptr<Queue> queue,
                            Accepted accepted) override {
        if (!interface.empty() && std::ranges::count(machine_.interfaces, interface, &NetworkInterface::name) == 0)
            return posixError(posix::addressNotAvailable);
        // Port 0 passes this check, as it is replaced by a chosen number before anything is
        // stored.
        if (machine_.ports.contains(port)) return posixError(posix::addressInUse);
        if (machine_.outOfPorts) return posixError(posix::noBuffers);
        if (port == 0) port = machine_.choosePort();
        machine_.ports[port] = std::make_shared<Port>(Port{interface, std::move(queue), std::move(accepted)});
        // Holding the world keeps the machine alive for as long as the subscription may erase its
        // port.
        return Listener{port, Subscription([world = world_, &machine = machine_, port] { machine.ports.erase(port); })};
    }

    Subscription connect(const NetworkAddress& address, const NetworkRoute& route, std::shared_ptr<Queue> queue,
                         Connected connected) override {
        const Queue::Delayed attempt =
            queue->after(2 * world_->latency, [world = world_, &machine = machine_, address, route, connected] {
                const auto called = world->machines.find(address.host);
                // For a host that ignores, the handler is never called, so only the caller's own
                // time limit ends the wait.
                if (called == world->machines.end() || !called->second.ignoring)
                    connected(world->connect(machine, address, route));
            });
        return Subscription([queue, attempt] { queue->cancel(attempt); });
    }

    std::vector<NetworkInterface> interfaces() const override {
        std::vector<NetworkInterface> up = machine_.interfaces;
        std::erase_if(up, [this](const NetworkInterface& interface) { return machine_.down.contains(interface.name); });
        return up;
    }

private:
    const std::shared_ptr<World> world_;
    Machine& machine_;
};

MemoryNetwork::MemoryNetwork(Engine& engine) : world_(std::make_shared<World>(World{engine})) {
    CHECK(!engine.runsInParallel());
}

std::shared_ptr<Network> MemoryNetwork::host(const std::string& name) {
    return std::make_shared<Host>(world_, world_->machine(name));
}

void MemoryNetwork::setLatency(Duration oneWay) { world_->latency = oneWay; }

void MemoryNetwork::setRefusing(const std::string& host, bool refusing) { world_->machine(host).refusing = refusing; }

void MemoryNetwork::setIgnoring(const std::string& host, bool ignoring) { world_->machine(host).ignoring = ignoring; }

void MemoryNetwork::setOutOfPorts(const std::string& host, bool out) { world_->machine(host).outOfPorts = out; }

void MemoryNetwork::setLinkUp(const std::string& host, const std::string& interface, bool up) {
    Machine& machine = world_->machine(host);
    if (up) {
        machine.down.erase(interface);
    } else {
        machine.down.insert(interface);
        // Only wires over this interface fall silent; removing the name from the set later does
        // not revive them.
        machine.disturb(&MemoryWire::silence, interface);
    }
}

void MemoryNetwork::resetConnections(const std::string& host) { world_->machine(host).disturb(&MemoryWire::reset); }

void MemoryNetwork::silenceConnections(const std::string& host) { world_->machine(host).disturb(&MemoryWire::silence); }

int MemoryNetwork::connectionsMade() const { return world_->connectionsMade; }

int MemoryNetwork::connectionsOpen() const {
    int ends = 0;
    for (const auto& [_, machine] : world_->machines)
        for (const Line& line : machine.lines) ends += line.wire->isOpen();
    // Each wire is recorded twice, so one open connection counts two ends, even within a single
    // machine.
    return ends / 2;
}
