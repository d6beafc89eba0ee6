#pragma once

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Queue.h"

// What the implementations of ServiceDiscovery share.
namespace discovery {

// Carries events from any thread to a handler on the queue on which it was made, as long as it exists.
template <class Event>
class Outlet {
public:
    using Handler = ServiceDiscovery::Handler<Event>;

    explicit Outlet(Handler handler) : handler_(std::make_shared<Handler>(std::move(handler))) {}

    void send(Event event) const {
        queue_->async([weak = std::weak_ptr(handler_), event = std::move(event)] {
            if (const auto handler = weak.lock()) (*handler)(event);
        });
    }

private:
    const std::shared_ptr<Queue> queue_ = Queue::current()->shared_from_this();
    const std::shared_ptr<Handler> handler_;
};

inline std::string withTrailingDot(std::string name) { return name.ends_with('.') ? name : name + '.'; }

}  // namespace discovery
