#pragma once

#include "platform/queues/Timer.h"

// Makes one action of a burst of triggers: it runs when there has been none for the least delay, and at the latest the
// greatest delay after the first. Lives on its queue. The action may trigger again, or destroy the coalescer.
class BrambleCoalescer {
public:
    struct Delays {
        Duration minDelay, maxDelay = forever;
    };

    BrambleCoalescer(std::shared_ptr<Queue> queue, Delays delays, Task action);

    void trigger();
    void cancel() { timer_.cancel(); }

private:
    const std::shared_ptr<Queue> queue_;
    const Delays delays_;
    Instant latest_;
    Timer timer_;
};
