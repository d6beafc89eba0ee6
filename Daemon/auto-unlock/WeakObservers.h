/*
 * Keeps weak pointers under one mutex. A caller takes a snapshot and calls the observers after the
 * lock is released, so they may add or remove themselves meanwhile.
 */
#pragma once

#include <memory>
#include <mutex>
#include <vector>

// A set of observers that keeps none of them alive. For any thread.
template <class Observer>
class WeakObservers {
public:
    void add(const std::shared_ptr<Observer>& observer) {
        const std::lock_guard lock(mutex_);
        // Keeps an observer from standing twice, and clears expired ones on the way.
        removeLocked(observer);
        if (observer) observers_.push_back(observer);
    }

    void remove(const std::shared_ptr<Observer>& observer) {
        const std::lock_guard lock(mutex_);
        removeLocked(observer);
    }

    std::vector<std::shared_ptr<Observer>> snapshot() const {
        std::vector<std::shared_ptr<Observer>> living;
        const std::lock_guard lock(mutex_);
        for (const auto& observer : observers_)
            if (auto held = observer.lock()) living.push_back(std::move(held));
        return living;
    }

private:
    void removeLocked(const std::shared_ptr<Observer>& observer) {
        std::erase_if(observers_, [&](const std::weak_ptr<Observer>& each) {
            // Neither ordered before the other means that both share one owner.
            return each.expired() || (!each.owner_before(observer) && !observer.owner_before(each));
        });
    }

    mutable std::mutex mutex_;
    std::vector<std::weak_ptr<Observer>> observers_;
};
