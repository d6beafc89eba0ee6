#include "platform/kondu/Turns.h"

namespace kondu {

void Turns::setQueue(std::shared_ptr<Queue> queue) {
    const std::lock_guard lock(mutex_);
    queue_.swap(queue);
}

std::shared_ptr<Queue> Turns::queue() const {
    const std::lock_guard lock(mutex_);
    return queue_;
}

// A queue that has ended drops the backlog at once, so that is never handed over or let go of under the lock.
void Turns::async(Task task) {
    std::shared_ptr<Backlog> backlog;
    std::unique_lock lock(mutex_);
    backlog = backlog_.lock();
    const bool isQueued = backlog != nullptr;
    if (!isQueued) backlog_ = backlog = std::make_shared<Backlog>();
    backlog->push_back(std::move(task));
    const auto queue = queue_;
    lock.unlock();
    if (!isQueued) post(*queue, std::move(backlog));
}

void Turns::post(Queue& queue, std::shared_ptr<Backlog> backlog) {
    queue.async([self = shared_from_this(), &queue, backlog = std::move(backlog)] { self->take(queue, backlog); });
}

void Turns::take(Queue& queue, const std::shared_ptr<Backlog>& backlog) {
    std::unique_lock lock(mutex_);
    Task task = std::move(backlog->front());
    backlog->pop_front();
    lock.unlock();
    std::exchange(task, nullptr)();
    lock.lock();
    if (backlog->empty()) return backlog_.reset();
    lock.unlock();
    post(queue, backlog);
}

}  // namespace kondu
