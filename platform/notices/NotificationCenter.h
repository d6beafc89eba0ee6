#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Value.h"

struct Notification {
    std::string name;
    const void* object = nullptr;  // who posted; only compared
    Dictionary userInfo;
};

// The notifications inside one program. Observers run on the poster's thread, before post() returns, in the order in
// which they were added, and may add and remove observers meanwhile. For any thread. The centre keeps no observing
// object alive: an observer lasts as long as its Subscription.
class NotificationCenter : public std::enable_shared_from_this<NotificationCenter> {
public:
    using Handler = std::function<void(const Notification&)>;

    static std::shared_ptr<NotificationCenter> current();

    Subscription observe(std::string_view name, Handler handler);
    Subscription observe(std::string_view name, const void* object, Handler handler);  // "" and nullptr match any
    // For an object that lives on a queue: the handler comes there, later, unless the subscription has ended by then.
    Subscription observeOn(std::shared_ptr<Queue> queue, std::string_view name, Handler handler);

    void post(std::string_view name, const void* object = nullptr, Dictionary userInfo = {});

private:
    struct Observer {
        std::string name;
        const void* object;
        std::shared_ptr<Handler> handler;
    };

    std::mutex mutex_;
    std::map<std::uint64_t, Observer> observers_;
    std::uint64_t lastObserver_ = 0;
};
