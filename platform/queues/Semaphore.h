#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/queues/Time.h"

class Engine;
struct SemaphoreState;

// The way to block: the wait goes through the engine, so other queues and virtual time go on. Copies are the same
// semaphore; give the signalling side a copy, since the waiter may be gone by then.
class Semaphore {
public:
    Semaphore();  // on the running program's engine
    explicit Semaphore(Engine& engine);

    void signal() const;
    bool wait(Duration limit = forever) const;  // false: the time ran out
    bool tryTake() const;

private:
    Engine* engine_;
    std::shared_ptr<SemaphoreState> state_;
};

// A condition variable that waits through the engine. All calls are made with the owner's mutex held.
class Condition {
public:
    explicit Condition(Engine& engine) : engine_(engine) {}

    void wait(std::unique_lock<std::mutex>& lock, const std::function<bool()>& holds);
    void notifyOne();
    void notifyAll();

private:
    Engine& engine_;
    std::vector<Semaphore> waiters_;
};
