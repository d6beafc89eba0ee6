#pragma once

#include <functional>
#include <memory>
#include <utility>

// Turns callbacks into nothing once their object is gone. Make it the object's last member, so that it dies first.
// It keeps nothing alive: the callbacks must come on the queue on which the object is destroyed.
class Lifetime {
public:
    Lifetime() = default;
    Lifetime(const Lifetime&) = delete;

    template <class Callback>
    auto guard(Callback callback) const {
        return [alive = std::weak_ptr(alive_),
                callback = std::move(callback)]<class... Arguments>(Arguments&&... arguments) mutable {
            if (!alive.expired()) callback(std::forward<Arguments>(arguments)...);
        };
    }

    void reset() { alive_ = std::make_shared<char>(); }  // disowns all callbacks made so far

private:
    std::shared_ptr<char> alive_ = std::make_shared<char>();
};

// For an object in a shared_ptr: the callback gets the object as its first argument and holds it while it runs.
template <class T, class Callback>
auto weakly(T* object, Callback callback) {
    return [weak = object->weak_from_this(), object,
            callback = std::move(callback)]<class... Arguments>(Arguments&&... arguments) mutable {
        if (const auto held = weak.lock()) callback(*object, std::forward<Arguments>(arguments)...);
    };
}

// Keeps an observer, a handler or a claim in force until it is destroyed or cancelled.
class [[nodiscard]] Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::function<void()> cancel) : cancel_(std::move(cancel)) {}
    Subscription(Subscription&& other) noexcept : cancel_(std::exchange(other.cancel_, nullptr)) {}
    Subscription& operator=(Subscription other) noexcept {
        cancel_.swap(other.cancel_);
        return *this;
    }
    ~Subscription() { cancel(); }

    void cancel() {
        if (const auto action = std::exchange(cancel_, nullptr)) action();
    }
    explicit operator bool() const { return cancel_ != nullptr; }

private:
    std::function<void()> cancel_;
};
