/*
 * Declares the Network that works with the kernel's sockets and interfaces; it adds no fields of
 * its own, so a temporary instance serves as well as a lasting one.
 */
#pragma once

#include "platform/net/Network.h"

// The machine's own network.
class SocketNetwork final : public Network {
public:
    Result<Listener> listen(std::uint16_t port, const std::string& interface, std::shared_ptr<Queue> queue,
                            Accepted accepted) override;
    Subscription connect(const NetworkAddress& address, const NetworkRoute& route, std::shared_ptr<Queue> queue,
                         Connected connected) override;
    std::vector<NetworkInterface> interfaces() const override;
};
