#pragma once

#include <array>

#include "platform/values/Value.h"

namespace kondu {

using AuditToken = std::array<std::uint8_t, 32>;

// Who is at the other end of a connection: the launcher's word, never the peer's own.
struct Peer {
    int process = 0;
    unsigned user = 0;
    std::uint64_t number = 0;  // of its line to the launcher; never used again while the device runs
    std::string bundle;        // empty: neither started nor adopted by the launcher
    Dictionary entitlements;
    bool sandboxed = false;
    std::vector<std::string> deniedOperations;

    bool hasEntitlement(std::string_view name) const { return entitlements.get(name, false); }
    bool isDenied(std::string_view operation) const;
    AuditToken auditToken() const;  // made of process, user and number

    static constexpr std::string_view className = "KonduPeer";
    static void fields(auto& peer, auto field) {
        field("process", peer.process);
        field("user", peer.user);
        field("number", peer.number);
        field("bundle", peer.bundle);
        field("entitlements", peer.entitlements);
        field("sandboxed", peer.sandboxed);
        field("denied", peer.deniedOperations);
    }
    Dictionary encode() const;
    static std::optional<Peer> decode(const Dictionary& fields);
};

}  // namespace kondu
