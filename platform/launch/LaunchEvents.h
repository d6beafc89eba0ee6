#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// A post of one of the manifest's "NotifyNames".
struct LaunchEvent {
    std::string name;

    auto operator<=>(const LaunchEvent&) const = default;
};

// Hears the running program's events, beginning with those that came before there was a handler: the one that it was
// started for is among them. Equal ones may merge. A transaction is open until the handler has returned.
Subscription handleLaunchEvents(std::shared_ptr<Queue> queue, std::function<void(const LaunchEvent&)> handler);
