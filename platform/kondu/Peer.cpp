#include "platform/kondu/Peer.h"

#include <algorithm>

namespace kondu {

bool Peer::isDenied(std::string_view operation) const { return std::ranges::count(deniedOperations, operation) > 0; }

AuditToken Peer::auditToken() const {
    Bytes bytes;
    for (std::uint64_t word : {static_cast<std::uint64_t>(process), std::uint64_t{user}, number})
        appendLittleEndian(bytes, word, sizeof word);
    AuditToken token{};
    std::ranges::copy(bytes, token.begin());
    return token;
}

Dictionary Peer::encode() const {
    return {{"bundle", bundle},
            {"denied", toArray(deniedOperations)},
            {"entitlements", entitlements},
            {"number", number},
            {"process", process},
            {"sandboxed", sandboxed},
            {"user", user}};
}

std::optional<Peer> Peer::decode(const Dictionary& fields) {
    return Peer{fields.get("process", 0),
                fields.get("user", 0u),
                fields.get("number", std::uint64_t{0}),
                fields.get("bundle", ""),
                fields.get("entitlements", Dictionary{}),
                fields.get("sandboxed", false),
                textsIn(fields.at("denied"))};
}

}  // namespace kondu
