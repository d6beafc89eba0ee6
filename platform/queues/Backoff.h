#pragma once

#include <algorithm>

#include "platform/queues/Timer.h"

// Tries again soon, and ever later while that goes on failing. Lives on its queue.
class Backoff {
public:
    Backoff(std::shared_ptr<Queue> queue, Task attempt) : timer_(std::move(queue), std::move(attempt)) {}

    void failed() {
        if (!timer_.armed()) timer_.arm(std::exchange(delay_, std::min(delay_ * 2, delayMax)));
    }
    void succeeded() { delay_ = delayMin; }
    void cancel() { timer_.cancel(); }
    bool isWaiting() const { return timer_.armed(); }

private:
    static constexpr Duration delayMin = 1s, delayMax = 60s;

    Timer timer_;
    Duration delay_ = delayMin;
};
