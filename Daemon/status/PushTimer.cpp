#include "Daemon/status/PushTimer.h"

#include "platform/queues/Program.h"

PushTimer::PushTimer(std::shared_ptr<Queue> queue, Task handler)
    : queue_(std::move(queue)), handler_(std::move(handler)) {}

PushTimer::~PushTimer() { cancel(); }

void PushTimer::resume() {
    const std::lock_guard lock(mutex_);
    if (!std::exchange(resumed_, true)) schedule();
}

void PushTimer::cancel() {
    const std::lock_guard lock(mutex_);
    cancelled_ = true;
    schedule();
}

void PushTimer::setFireTime(Instant time) {
    const std::lock_guard lock(mutex_);
    fireTime_ = time;
    schedule();
}

// Off the timer's queue a task that is due cannot be called back, so each carries the number of its setting.
void PushTimer::schedule() {
    ++setting_;
    if (pending_ != 0) queue_->cancel(std::exchange(pending_, 0));
    if (!resumed_ || cancelled_ || !fireTime_) return;
    const Instant now = queue_->engine.now();
    pending_ = queue_->after(std::max(*fireTime_, now) - now,
                             weakly(this, [setting = setting_](PushTimer& timer) { timer.fire(setting); }));
}

void PushTimer::fire(std::uint64_t setting) {
    {
        const std::lock_guard lock(mutex_);
        if (setting != setting_) return;
        fireTime_.reset();
        pending_ = 0;
    }
    handler_();
}

std::shared_ptr<PushTimer> push_timer_create(FireNow fireNow, std::shared_ptr<Queue> queue, Task handler) {
    const Instant now = queue->engine.now();
    const auto timer = std::make_shared<PushTimer>(std::move(queue), std::move(handler));
    if (fireNow == FireNow::yes) timer->setFireTime(now);
    return timer;
}

void push_timer_set_fire_time(const std::shared_ptr<PushTimer>& timer, Instant time) {
    if (timer) timer->setFireTime(time);
}

Instant time_now_plus(double seconds) { return later(Program::current().engine.now(), fromSeconds(seconds)); }

PushableTimer::PushableTimer(Instant fireAt, std::optional<Instant> noLaterThan, std::shared_ptr<Queue> queue,
                             Task handler)
    : timer_(push_timer_create(FireNow::no, std::move(queue), std::move(handler))),
      noLaterThan_(noLaterThan.value_or(Instant::max())) {
    reschedule(fireAt);
}

void PushableTimer::reschedule(Instant deadline) { timer_->setFireTime(std::min(deadline, noLaterThan_)); }
