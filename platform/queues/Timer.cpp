/*
 * Keeps one current task on the queue, the look, which decides when it runs whether the time has
 * come. Moving the due time back only stores it; moving it nearer replaces the look. The pending
 * task shares the state, which may thus outlive the timer.
 */
#include "platform/queues/Timer.h"

#include <mutex>
#include <utility>

#include "platform/queues/Engine.h"

struct Timer::State : std::enable_shared_from_this<State> {
    State(std::shared_ptr<Queue> queue, Task handler, Instant latest)
        : queue(std::move(queue)), handler(std::move(handler)), latest(latest) {}

    // Answers the look that this one replaces. Cancelling that may free the owner, so it is done without the lock.
    Queue::Delayed lookAtDueTimeLocked(const std::shared_ptr<void>& owner) {
        const Instant now = queue->engine.now();
        lookTime = dueTime;
        const Task task = [self = shared_from_this(), number = ++lookNumber, owner] { self->onLook(number, owner); };
        return std::exchange(look, queue->after(std::max(dueTime, now) - now, task));
    }

    void onLook(std::uint64_t number, const std::shared_ptr<void>& owner) {
        {
            const std::lock_guard lock(mutex);
            // Armed nearer or cancelled since, so this look no longer counts.
            if (number != lookNumber) return;
            // Armed for 5 s and later moved to 9 s, the look at 5 s ends here and posts the next
            // one for 9 s.
            if (dueTime > queue->engine.now()) return void(lookAtDueTimeLocked(owner));
            look = 0;
        }
        // Runs without the lock, so the handler may arm the timer again.
        handler();
    }

    const std::shared_ptr<Queue> queue;
    const Task handler;
    const Instant latest;

    std::mutex mutex;
    Instant dueTime, lookTime;
    Queue::Delayed look = 0;
    std::uint64_t lookNumber = 0;  // off the queue a task that is due cannot be called back
};

Timer::Timer(std::shared_ptr<Queue> queue, Task handler, Instant latest)
    : state_(std::make_shared<State>(std::move(queue), std::move(handler), latest)) {}

Timer::~Timer() { cancel(); }

void Timer::arm(Duration delay) { armAt(later(state_->queue->engine.now(), delay)); }

void Timer::armAt(Instant time, std::shared_ptr<void> owner) {
    std::unique_lock lock(state_->mutex);
    state_->dueTime = std::min(time, state_->latest);
    if (state_->look != 0 && state_->lookTime <= state_->dueTime) return;
    const Queue::Delayed replaced = state_->lookAtDueTimeLocked(owner);
    lock.unlock();
    if (replaced != 0) state_->queue->cancel(replaced);
}

void Timer::cancel() {
    std::unique_lock lock(state_->mutex);
    ++state_->lookNumber;
    const Queue::Delayed look = std::exchange(state_->look, 0);
    lock.unlock();
    // Cancelling may free the owner and with it this timer, so a copy keeps the queue alive during
    // the call.
    if (look != 0) std::shared_ptr(state_->queue)->cancel(look);
}

bool Timer::armed() const {
    const std::lock_guard lock(state_->mutex);
    return state_->look != 0;
}
