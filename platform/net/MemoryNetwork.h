#pragma once

#include "platform/net/Network.h"
#include "platform/queues/Engine.h"

// Hosts inside one process, for tests on the virtual engine: `program.publish<Network>(network.host("phone"))`.
// Each has the interfaces "lo", "lan0" and "zplk0", and is reached by its name, with or without ".local", or by the
// address of one of them. The hosts may outlive this object.
class MemoryNetwork {
public:
    explicit MemoryNetwork(Engine& engine);

    std::shared_ptr<Network> host(const std::string& name);  // made at the first call; shared by a device's programs

    void setLatency(Duration oneWay);  // of connections made from now on
    void setRefusing(const std::string& host, bool refusing);
    void setIgnoring(const std::string& host, bool ignoring);  // an attempt to reach it by its name never ends
    void setOutOfPorts(const std::string& host, bool out);     // nobody there can begin to listen
    // While a link is down nothing connects over it, and its connections have fallen silent for good.
    void setLinkUp(const std::string& host, const std::string& interface, bool up);
    // These two hit the connections that the host has now, in either direction.
    void resetConnections(const std::string& host);
    void silenceConnections(const std::string& host);

    int connectionsMade() const;  // so far
    int connectionsOpen() const;  // at either end

private:
    struct World;
    struct Machine;
    class Host;

    const std::shared_ptr<World> world_;
};
