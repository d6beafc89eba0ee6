/*
 * Queues launch events for the handler, or keeps them while there is no live handler or line. Both
 * add() and handle() try the delivery, so either may come first.
 */
#include "platform/launch/EventInbox.h"

#include "platform/queues/Program.h"

namespace launch {

void EventInbox::add(LaunchEvent event) {
    std::lock_guard lock(mutex_);
    waiting_.insert(std::move(event));
    deliverLocked();
}

Subscription EventInbox::handle(std::shared_ptr<Queue> queue, Handler handler) {
    // The subscription is its only lasting owner; once that goes, new events wait again.
    const auto held = std::make_shared<Handler>(std::move(handler));
    std::lock_guard lock(mutex_);
    queue_ = std::move(queue);
    handler_ = held;
    deliverLocked();
    return Subscription([held] {});
}

void EventInbox::deliverLocked() {
    const auto line = line_.lock();
    if (!line || handler_.expired()) return;
    // The transaction begins before the event is queued, so it also covers the time spent in the
    // queue.
    for (const LaunchEvent& event : std::exchange(waiting_, {}))
        queue_->async([event, weak = handler_, transaction = std::make_shared<Subscription>(line->beginTransaction())] {
            if (const auto handler = weak.lock()) (*handler)(event);
        });
}

}  // namespace launch

Subscription handleLaunchEvents(std::shared_ptr<Queue> queue, std::function<void(const LaunchEvent&)> handler) {
    const auto inbox = Program::current().find<launch::EventInbox>();
    CHECK(inbox);
    return inbox->handle(std::move(queue), std::move(handler));
}
