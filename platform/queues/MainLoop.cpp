/*
 * Links the main queue to a host's event loop through an eventfd: ready() stores the queue and
 * makes the descriptor readable, runDue() takes both back and gives the queue one turn.
 */
#include "platform/queues/MainLoop.h"

#include <sys/eventfd.h>

#include "platform/queues/Queue.h"
#include "platform/values/Check.h"

namespace {
constexpr int tasksPerVisit = 64;
}

MainLoop::MainLoop(Engine& pool) : pool_(pool), due_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) { CHECK(due_); }

void MainLoop::ready(std::shared_ptr<Queue> queue) {
    std::lock_guard lock(mutex_);
    ready_ = std::move(queue);
    eventfd_write(due_.get(), 1);
}

void MainLoop::runDue() {
    std::unique_lock lock(mutex_);
    const auto queue = std::exchange(ready_, nullptr);
    if (!queue) return;
    eventfd_t count;
    eventfd_read(due_.get(), &count);
    // The turn may call ready() again, which takes this same mutex.
    lock.unlock();
    queue->runTurn(tasksPerVisit);
}
