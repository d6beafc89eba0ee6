#pragma once

#include <condition_variable>
#include <mutex>

#include "platform/queues/Time.h"

// The inside of a Semaphore, as engines see it.
struct SemaphoreState {
    void signal();
    bool tryTake();
    bool blockThread(Duration limit);

private:
    std::mutex mutex_;
    std::condition_variable signalled_;
    std::size_t count_ = 0;
};
