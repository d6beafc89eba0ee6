#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class NoteClient;

// Any program may post any name, and nobody can say who did: read object and user info as unchecked input.
struct DistributedNotification {
    std::string name;
    std::optional<std::string> object;
    Dictionary userInfo;
};

// Notifications between the programs of a device, through notewaved: one connection for each program, opened at first
// use and again after a loss. For any queue. A program's own posts come back by the same way as all others.
class DistributedCenter {
public:
    using Handler = std::function<void(const DistributedNotification&)>;

    enum class Delivery { normal, immediate };  // immediate: also to programs that are suspended
    // What becomes of a notification while this program is suspended.
    enum class WhileSuspended : std::uint64_t { deliverImmediately = 1, drop = 2, coalesce = 4, hold = 8 };

    struct Observation {
        std::optional<std::string> name, object;  // nothing: any
        WhileSuspended behaviour = WhileSuspended::coalesce;
        std::shared_ptr<Queue> queue;  // of the handler; none: the main queue
    };

    static std::shared_ptr<DistributedCenter> current();
    DistributedCenter();

    // Logs and answers an error, with nothing sent, for an empty name, user info that is no property list, or a
    // notification too large for a frame.
    Error post(std::string_view name, std::optional<std::string> object = {}, std::optional<Dictionary> userInfo = {},
               Delivery delivery = Delivery::normal);

    // Waits until the daemon has all that was posted before; answers why it has not.
    Error flush(Duration limit);

    // Returns when the daemon has the registration, or after 2 s; so hold no lock. Ending the subscription takes
    // effect at once, also for deliveries that are already queued.
    Subscription observe(Observation observation, Handler handler);
    Subscription observe(std::string_view name, Handler handler);
    // For one that observes many names: they last until removeObserver().
    void addObserver(const void* owner, Observation observation, Handler handler);
    void removeObserver(const void* owner);

    void setSuspended(bool suspended);

    std::shared_ptr<Queue> ownQueue() const { return ownQueue_; }  // for handlers that want no queue of their program's

private:
    const std::shared_ptr<Queue> ownQueue_;
    const std::shared_ptr<NoteClient> client_;
};
