#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <set>

#include "platform/values/Descriptor.h"
#include "platform/values/Result.h"

struct InterfaceAddress {
    int interface = 0;
    int family = 0;                        // AF_INET or AF_INET6
    std::array<std::uint8_t, 16> bytes{};  // of IPv4, the first four

    auto operator<=>(const InterfaceAddress&) const = default;
};

// Of each interface and family the global addresses that are not deprecated, or all where it has no such. The system's
// Avahi chooses so, and would take any other address under its name for another machine's.
Result<std::set<InterfaceAddress>> addressesToAnnounce();

// A datagram socket at which something arrives whenever an address comes, goes or changes.
Result<Descriptor> watchInterfaceAddresses();
