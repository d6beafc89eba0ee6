#pragma once

#include "platform/queues/Queue.h"

// A one-shot timer that is armed again at will. Use it on its queue only. After arm(), cancel() or its destruction
// an earlier setting never fires. The handler may destroy the timer.
class Timer {
public:
    Timer(std::shared_ptr<Queue> queue, Task handler);
    Timer(const Timer&) = delete;
    ~Timer();

    void arm(Duration delay);
    void cancel();
    bool armed() const { return *pending_ != 0; }

private:
    const std::shared_ptr<Queue> queue_;
    const Task handler_;
    const std::shared_ptr<Queue::Delayed> pending_ = std::make_shared<Queue::Delayed>(0);
};
