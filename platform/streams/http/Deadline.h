#pragma once

#include "platform/queues/Queue.h"

// A time limit that is cheap to push back at every read and write: the engine hears of a change only when the limit
// comes nearer. While it is set it keeps its owner alive, until his program ends. Use it on its queue only.
class Deadline {
public:
    Deadline(std::shared_ptr<Queue> queue, Task expired) : queue_(std::move(queue)), expired_(std::move(expired)) {}

    void set(Instant when, std::shared_ptr<void> owner);
    void clear();

private:
    const std::shared_ptr<Queue> queue_;
    const Task expired_;
    Instant when_, nextLook_;
    Queue::Delayed look_ = 0;
};
