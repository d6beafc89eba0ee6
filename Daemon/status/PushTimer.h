#pragma once

#include <mutex>
#include <optional>

#include "platform/queues/Timer.h"

// A Timer that is made suspended, and that cancel() ends for good. For any thread.
class PushTimer {
public:
    PushTimer(std::shared_ptr<Queue> queue, Task handler, Instant latest = Instant::max())
        : timer_(std::move(queue), std::move(handler), latest) {}

    // In any order, and any number of times.
    void resume();
    void cancel();
    void setFireTime(Instant time);

private:
    enum class State { suspended, resumed, cancelled };

    std::mutex mutex_;
    State state_ = State::suspended;
    std::optional<Instant> firstFireTime_;
    Timer timer_;
};

enum class FireNow { no, yes };  // yes: as soon as it is resumed

std::shared_ptr<PushTimer> push_timer_create(FireNow fireNow, std::shared_ptr<Queue> queue, Task handler);
void push_timer_set_fire_time(const std::shared_ptr<PushTimer>& timer, Instant time);  // nothing for no timer
Instant time_now_plus(double seconds);

// A push timer that is never moved beyond a latest time.
class PushableTimer : public PushTimer {
public:
    PushableTimer(Instant fireAt, std::optional<Instant> noLaterThan, std::shared_ptr<Queue> queue, Task handler);

    void reschedule(Instant deadline) { setFireTime(deadline); }
};
