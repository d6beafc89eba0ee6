/*
 * Joins a program's observers to the shared page and to the line to the launcher. A post raises
 * the count in the page and is then reported; the launcher's word arrives in posted(), which
 * queues the handlers of those observers whose count is behind. One registration serves all
 * observers of a name.
 */
#include "platform/launch/NotifyClient.h"

namespace launch {

void NotifyClient::post(const std::string& name) {
    ++page->slot(name).posts;
    pipe_->send({{{"op", op::post}, {"name", name}, {"counted", true}}});
}

Subscription NotifyClient::observe(const std::string& name, std::shared_ptr<Queue> queue, Task handler) {
    std::lock_guard lock(mutex_);
    const std::uint64_t seen = page->slot(name).posts;
    const auto observer = std::make_shared<Observer>(Observer{std::move(queue), std::move(handler), seen});
    auto& observers = observers_[name];
    observers.push_back(observer);
    // Sent under the lock, so that observe and forget leave in the order in which the list
    // changed.
    if (observers.size() == 1) pipe_->send({{{"op", op::observe}, {"name", name}, {"seen", seen}}});
    return Subscription(
        weakly(this, [name, weak = std::weak_ptr(observer)](NotifyClient& self) { self.remove(name, weak.lock()); }));
}

void NotifyClient::remove(const std::string& name, const std::shared_ptr<Observer>& observer) {
    std::lock_guard lock(mutex_);
    std::erase(observers_[name], observer);
    if (!observers_[name].empty()) return;
    observers_.erase(name);
    pipe_->send({{{"op", op::forget}, {"name", name}}});
}

void NotifyClient::posted(const std::string& name) {
    std::lock_guard lock(mutex_);
    const auto observers = observers_.find(name);
    if (observers == observers_.end()) return;
    const std::uint64_t posts = page->slot(name).posts;
    for (const auto& observer : observers->second) {
        // Posts merge here: an observer that has seen 4 when the page says 6 is called once, and a
        // second word finds 6 already seen.
        if (std::exchange(observer->seen, posts) == posts) continue;
        // If the subscription is cancelled before this task's turn, the observer is gone and the
        // handler stays silent.
        observer->queue->async([weak = std::weak_ptr(observer)] {
            if (const auto held = weak.lock()) held->handler();
        });
    }
}

}  // namespace launch
