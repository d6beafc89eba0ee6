/*
 * Converts between the program's textual addresses and the binary ones of the socket calls.
 * lookUp() resolves a host and port into addresses ready for connect(), filling in the scope that
 * link-local ones need, while numeric() goes the other way. Both families share one storage, and
 * the family field in it decides how it is read.
 */
#include "platform/net/SocketAddress.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <netdb.h>

#include <cstring>

#include "platform/values/Text.h"

namespace {

// An IPv4-mapped address is ten zero bytes, two bytes of 0xff and then the four IPv4 bytes, so
// these start at 10 + 2 = 12.
constexpr int mappedIPv4Offset = 12;

// Takes a number as the index itself and anything else as an interface name; an unknown name gives
// 0, which means no scope.
unsigned scopeIndex(const std::string& scope) {
    return parseNumber<unsigned>(scope).value_or(if_nametoindex(scope.c_str()));
}

std::string hostText(int family, const void* address) {
    char text[INET6_ADDRSTRLEN] = {};
    inet_ntop(family, address, text, sizeof text);
    return text;
}

}  // namespace

SocketAddress SocketAddress::any(int family, std::uint16_t port) {
    const sockaddr_in four{.sin_family = AF_INET, .sin_port = htons(port)};
    const sockaddr_in6 six{.sin6_family = AF_INET6, .sin6_port = htons(port)};
    return copyOf(family == AF_INET ? reinterpret_cast<const sockaddr&>(four) : reinterpret_cast<const sockaddr&>(six));
}

SocketAddress SocketAddress::localEndOf(int socket) {
    SocketAddress address;
    getsockname(socket, address.get(), &address.size);
    return address;
}

// Every family but AF_INET is copied at the size of an IPv6 address, so callers must pass one of
// these two.
SocketAddress SocketAddress::copyOf(const sockaddr& address) {
    SocketAddress copy;
    copy.size = address.sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    std::memcpy(&copy.storage, &address, copy.size);
    return copy;
}

Result<std::vector<SocketAddress>> SocketAddress::lookUp(const NetworkAddress& address, const std::string& usualScope) {
    // Asking for one socket type keeps the resolver from listing an address again for each type.
    const addrinfo wanted{.ai_flags = AI_NUMERICSERV, .ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (const int code = getaddrinfo(address.host.c_str(), std::to_string(address.port).c_str(), &wanted, &list))
        return Error{std::string(hostLookupErrorDomain), code, gai_strerror(code)};
    std::vector<SocketAddress> found;
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
        auto& six = reinterpret_cast<sockaddr_in6&>(found.emplace_back(copyOf(*entry->ai_addr)).storage);
        // The same link-local address can exist on several links, so without a scope the kernel
        // could not tell which one is meant.
        if (entry->ai_family == AF_INET6 && IN6_IS_ADDR_LINKLOCAL(&six.sin6_addr) && six.sin6_scope_id == 0)
            six.sin6_scope_id = scopeIndex(address.scope.empty() ? usualScope : address.scope);
    }
    freeaddrinfo(list);
    return found;
}

NetworkAddress SocketAddress::numeric() const {
    if (storage.ss_family == AF_INET) {
        const auto& four = reinterpret_cast<const sockaddr_in&>(storage);
        return {hostText(AF_INET, &four.sin_addr), ntohs(four.sin_port)};
    }
    const auto& six = reinterpret_cast<const sockaddr_in6&>(storage);
    if (IN6_IS_ADDR_V4MAPPED(&six.sin6_addr))
        return {hostText(AF_INET, six.sin6_addr.s6_addr + mappedIPv4Offset), ntohs(six.sin6_port)};
    char scope[IF_NAMESIZE] = {};
    if (six.sin6_scope_id != 0) if_indextoname(six.sin6_scope_id, scope);
    return {hostText(AF_INET6, &six.sin6_addr), ntohs(six.sin6_port), scope};
}
