/*
 * Answers questions about a peer from its fields, and turns it into a dictionary or a token.
 */
#include "platform/kondu/Peer.h"

#include <algorithm>

#include "platform/values/RecordFields.h"

namespace kondu {

bool Peer::isDenied(std::string_view operation) const { return std::ranges::count(deniedOperations, operation) > 0; }

AuditToken Peer::auditToken() const {
    Bytes bytes;
    // Three words of eight bytes fill the first 24 of the token's 32; the other eight stay zero.
    for (std::uint64_t word : {static_cast<std::uint64_t>(process), std::uint64_t{user}, number})
        appendLittleEndian(bytes, word, sizeof word);
    AuditToken token{};
    std::ranges::copy(bytes, token.begin());
    return token;
}

Dictionary Peer::encode() const { return recordFields::encode(*this); }

std::optional<Peer> Peer::decode(const Dictionary& fields) { return recordFields::decode<Peer>(fields); }

}  // namespace kondu
