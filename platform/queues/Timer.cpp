#include "platform/queues/Timer.h"

#include <utility>

Timer::Timer(std::shared_ptr<Queue> queue, Task handler) : queue_(std::move(queue)), handler_(std::move(handler)) {}

Timer::~Timer() { cancel(); }

void Timer::arm(Duration delay) {
    queue_->assertCurrent();
    cancel();
    *pending_ = queue_->after(delay, [pending = pending_, handler = handler_] {
        *pending = 0;
        handler();
    });
}

void Timer::cancel() {
    if (armed()) queue_->cancel(std::exchange(*pending_, 0));
}
