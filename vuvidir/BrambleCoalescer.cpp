#include "vuvidir/BrambleCoalescer.h"

#include "platform/queues/Engine.h"

BrambleCoalescer::BrambleCoalescer(std::shared_ptr<Queue> queue, Delays delays, Task action)
    : queue_(std::move(queue)), delays_(delays), timer_(queue_, std::move(action)) {}

void BrambleCoalescer::trigger() {
    queue_->assertCurrent();
    const Instant now = queue_->engine.now();
    if (!timer_.armed()) latest_ = later(now, delays_.maxDelay);
    timer_.armAt(std::min(later(now, delays_.minDelay), latest_));
}
