#pragma once

#include <sys/socket.h>

#include "platform/net/Network.h"

// An address as the socket calls take it.
struct SocketAddress {
    sockaddr_storage storage{};
    socklen_t size = sizeof storage;

    static SocketAddress any(int family, std::uint16_t port);
    static SocketAddress localEndOf(int socket);
    static SocketAddress copyOf(const sockaddr& address);
    // Blocks while a name is looked up. A link-local address without a scope gets `usualScope`.
    static Result<std::vector<SocketAddress>> lookUp(const NetworkAddress& address, const std::string& usualScope);

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    NetworkAddress numeric() const;  // an IPv4 address inside an IPv6 one is given as IPv4
};
