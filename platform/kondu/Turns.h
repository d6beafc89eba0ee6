#pragma once

#include <list>
#include <mutex>

#include "platform/queues/Queue.h"

namespace kondu {

// What one connection has for its queue, in order. Only one task of it stands there at a time, so that connections take
// turns, and nobody waits for another's backlog. For any thread; shared by a connection and its sessions.
class Turns : public std::enable_shared_from_this<Turns> {
public:
    explicit Turns(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void setQueue(std::shared_ptr<Queue> queue);  // before the first task
    std::shared_ptr<Queue> queue() const;
    void async(Task task);

private:
    // Belongs to its task on the queue, so that it goes with that when the program ends.
    using Backlog = std::list<Task>;

    void post(Queue& queue, std::shared_ptr<Backlog> backlog);
    void take(Queue& queue, const std::shared_ptr<Backlog>& backlog);

    mutable std::mutex mutex_;
    std::shared_ptr<Queue> queue_;
    std::weak_ptr<Backlog> backlog_;
};

}  // namespace kondu
