#pragma once

#include <mutex>
#include <set>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/LaunchEvents.h"

namespace launch {

// Keeps a program's launch events until it has a handler for them. Published in the Program; for any thread.
class EventInbox : public std::enable_shared_from_this<EventInbox> {
public:
    using Handler = std::function<void(const LaunchEvent&)>;

    explicit EventInbox(std::weak_ptr<kondu::LauncherLine> line) : line_(std::move(line)) {}

    void add(LaunchEvent event);
    Subscription handle(std::shared_ptr<Queue> queue, Handler handler);  // replaces an earlier handler

private:
    void deliverLocked();

    const std::weak_ptr<kondu::LauncherLine> line_;
    std::mutex mutex_;
    std::set<LaunchEvent> waiting_;
    std::shared_ptr<Queue> queue_;
    std::weak_ptr<Handler> handler_;
};

}  // namespace launch
