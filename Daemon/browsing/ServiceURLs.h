#pragma once

#include "platform/dnssd/ServiceDiscovery.h"

// Reading the URLs of servers. Safe for a stranger's.

// Without their escapes; empty or 0 where the URL has none. An IPv6 host keeps its brackets.
struct SplitURL {
    std::string scheme, host;
    std::uint16_t port = 0;
    std::string path;
};
SplitURL splitURL(std::string_view url);

// For a host such as "Den._optdisc._tcp.local".
std::optional<ServiceInstance> netServiceOf(std::string_view url);
