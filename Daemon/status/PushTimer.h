#pragma once

#include <mutex>
#include <optional>

#include "platform/queues/Queue.h"

// A timer whose one firing can be moved. It is made suspended, and fires once for each setting, on its queue; a setting
// that was moved does not fire even if it was due. Dropping the timer cancels it, and its handler may do so.
// For any thread.
class PushTimer : public std::enable_shared_from_this<PushTimer> {
public:
    PushTimer(std::shared_ptr<Queue> queue, Task handler);
    ~PushTimer();

    // In any order, and any number of times.
    void resume();
    void cancel();  // for good
    void setFireTime(Instant time);

private:
    void schedule();
    void fire(std::uint64_t setting);

    const std::shared_ptr<Queue> queue_;
    const Task handler_;

    std::mutex mutex_;
    std::optional<Instant> fireTime_;
    bool resumed_ = false, cancelled_ = false;
    std::uint64_t setting_ = 0;
    Queue::Delayed pending_ = 0;
};

enum class FireNow { no, yes };  // yes: as soon as it is resumed

std::shared_ptr<PushTimer> push_timer_create(FireNow fireNow, std::shared_ptr<Queue> queue, Task handler);
void push_timer_set_fire_time(const std::shared_ptr<PushTimer>& timer, Instant time);  // nothing for no timer
Instant time_now_plus(double seconds);

// A push timer that is never moved beyond a latest time.
class PushableTimer {
public:
    PushableTimer(Instant fireAt, std::optional<Instant> noLaterThan, std::shared_ptr<Queue> queue, Task handler);
    PushableTimer(const PushableTimer&) = delete;
    ~PushableTimer() { cancel(); }

    void reschedule(Instant deadline);
    void resume() { timer_->resume(); }
    void cancel() { timer_->cancel(); }

private:
    const std::shared_ptr<PushTimer> timer_;
    const Instant noLaterThan_;
};
