/*
 * Reads the VPN's last failure from a single text fact and watches that same fact for changes.
 */
#include "platform/sensors/VPNConnection.h"

#include "platform/sensors/HealthFacts.h"
#include "platform/values/Text.h"

Error VPNConnection::lastDisconnectError() const {
    const std::vector<std::string> parts = split(Facts().get(facts::vpnError), ':');
    // "IPsec:21" gives the domain IPsec with code 21. An empty fact or a second colon gives an
    // empty error, and a code that is no number becomes 0.
    if (parts.size() != 2) return {};
    return {parts[0], parseNumber<std::int64_t>(parts[1]).value_or(0)};
}

Subscription VPNConnection::observeLastDisconnectError(std::shared_ptr<Queue> queue, Task changed) const {
    return Facts().observe(facts::vpnError, std::move(queue), std::move(changed));
}
