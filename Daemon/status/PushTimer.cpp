#include "Daemon/status/PushTimer.h"

#include "platform/queues/Program.h"

void PushTimer::resume() {
    const std::lock_guard lock(mutex_);
    if (state_ != State::suspended) return;
    state_ = State::resumed;
    if (firstFireTime_) timer_.armAt(*firstFireTime_);
}

void PushTimer::cancel() {
    const std::lock_guard lock(mutex_);
    state_ = State::cancelled;
    timer_.cancel();
}

void PushTimer::setFireTime(Instant time) {
    const std::lock_guard lock(mutex_);
    if (state_ == State::suspended) firstFireTime_ = time;
    if (state_ == State::resumed) timer_.armAt(time);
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
    : PushTimer(std::move(queue), std::move(handler), noLaterThan.value_or(Instant::max())) {
    setFireTime(fireAt);
}
