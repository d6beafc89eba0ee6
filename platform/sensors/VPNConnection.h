#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Error.h"

inline constexpr std::string_view VPNIPsecErrorDomain = "IPsec";

// The connection of the enabled enterprise VPN configuration, by the fact `vpn-error`. For any queue.
struct VPNConnection {
    Error lastDisconnectError() const;
    Subscription observeLastDisconnectError(std::shared_ptr<Queue> queue, Task changed) const;
};
