#include "platform/notices/NotificationCenter.h"

#include "platform/queues/Program.h"

std::shared_ptr<NotificationCenter> NotificationCenter::current() {
    return Program::current().shared<NotificationCenter>();
}

Subscription NotificationCenter::observe(std::string_view name, Handler handler) {
    return observe(name, nullptr, std::move(handler));
}

Subscription NotificationCenter::observe(std::string_view name, const void* object, Handler handler) {
    std::lock_guard lock(mutex_);
    const std::uint64_t number = ++lastObserver_;
    observers_[number] = {std::string(name), object, std::make_shared<Handler>(std::move(handler))};
    return Subscription(weakly(this, [number](NotificationCenter& self) {
        std::unique_lock lock(self.mutex_);
        const auto removed = self.observers_.extract(number);
        lock.unlock();
    }));
}

Subscription NotificationCenter::observeOn(std::shared_ptr<Queue> queue, std::string_view name, Handler handler) {
    // Only the subscription holds the handler, so a post that is under way on another thread cannot keep it alive.
    auto held = std::make_shared<Handler>(std::move(handler));
    auto hop =
        std::make_shared<Subscription>(observe(name, [queue, weak = std::weak_ptr(held)](const Notification& posted) {
            queue->async([weak, posted] {
                if (const auto handler = weak.lock()) (*handler)(posted);
            });
        }));
    return Subscription([held, hop] {});
}

void NotificationCenter::post(std::string_view name, const void* object, Dictionary userInfo) {
    const Notification notification{std::string(name), object, std::move(userInfo)};
    std::unique_lock lock(mutex_);
    const std::uint64_t last = lastObserver_;
    for (auto next = observers_.begin(); next != observers_.end() && next->first <= last;) {
        const auto& [number, observer] = *next++;
        if ((!observer.name.empty() && observer.name != name) || (observer.object && observer.object != object))
            continue;
        const std::uint64_t called = number;
        auto handler = observer.handler;
        lock.unlock();
        (*handler)(notification);
        handler.reset();
        lock.lock();
        next = observers_.upper_bound(called);
    }
}
