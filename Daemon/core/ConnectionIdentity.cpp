/*
 * Reads a peer's names and rights from its process data and entitlements, holding no state of its
 * own.
 */
#include "Daemon/core/ConnectionIdentity.h"

#include "platform/values/Text.h"

namespace {

constexpr std::string_view applicationIdentifierKey = "application-identifier";
constexpr std::size_t teamPrefixSize = 10;

bool hasTeamPrefix(std::string_view identifier) {
    // The size is tested first, so index 10 exists. The last test wants the first ten characters
    // to be capitals or digits: "com.velmar.filewell" has its dot at index 10 but fails at index
    // 0.
    return identifier.size() > teamPrefixSize && identifier[teamPrefixSize] == '.' &&
           identifier.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789") == teamPrefixSize;
}

}  // namespace

std::string SDBundleIdentifierForConnection(const kondu::Peer& peer) {
    const std::string identifier = peer.entitlements.get(applicationIdentifierKey, "");
    return hasTeamPrefix(identifier) ? identifier.substr(teamPrefixSize + 1) : identifier;
}

std::string sd_connectionBundleID(const kondu::Peer& peer) {
    return peer.bundle.empty() ? peer.entitlements.get(applicationIdentifierKey, "") : peer.bundle;
}

bool connectionHasEntitlement(const kondu::Peer& peer, std::string_view name) {
    const Value& value = peer.entitlements.at(name);
    // Text is read on its own: "1" parses to 1 and counts, "no" does not parse and becomes 0.
    if (const auto* text = value.as<std::string>())
        return equalIgnoringCase(*text, "yes") || equalIgnoringCase(*text, "true") ||
               parseNumber<std::int64_t>(*text).value_or(0) != 0;
    return value.to<double>().value_or(0) != 0;
}

std::string clientName(const kondu::Peer& peer) {
    return (peer.bundle.empty() ? "?" : peer.bundle) + ":" + std::to_string(peer.process);
}
