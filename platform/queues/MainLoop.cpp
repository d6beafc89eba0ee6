#include "platform/queues/MainLoop.h"

#include <poll.h>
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

bool MainLoop::runOne() {
    std::unique_lock lock(mutex_);
    const auto queue = std::exchange(ready_, nullptr);
    if (!queue) return false;
    eventfd_t count;
    eventfd_read(due_.get(), &count);
    lock.unlock();
    return queue->runNestable();
}

void MainLoop::runDue() {
    for (int left = tasksPerVisit; left > 0 && runOne();) --left;
}

bool MainLoop::runUntil(const std::function<bool()>& left, Duration limit) {
    const Instant end = later(now(), limit);
    while (!left()) {
        const Duration rest = end - now();
        if (rest <= 0ns) return false;
        if (runOne()) continue;
        pollfd due{due_.get(), POLLIN, 0};
        const timespec timeout{rest / 1s, (rest % 1s).count()};
        ppoll(&due, 1, &timeout, nullptr);
    }
    return true;
}
