/*
 * Counts signals under a mutex, so that one which comes before the wait is not lost.
 * Semaphore::wait() first tries to take a count and otherwise leaves the blocking to the engine.
 * Condition gives each waiter a semaphore of its own and signals the latest first.
 */
#include "platform/queues/Semaphore.h"

#include "platform/queues/Program.h"
#include "platform/queues/SemaphoreState.h"

void SemaphoreState::signal() {
    {
        std::lock_guard lock(mutex_);
        ++count_;
    }
    signalled_.notify_one();
}

bool SemaphoreState::tryTake() {
    std::lock_guard lock(mutex_);
    if (count_ == 0) return false;
    --count_;
    return true;
}

bool SemaphoreState::blockThread(Duration limit) {
    std::unique_lock lock(mutex_);
    const auto available = [this] { return count_ > 0; };
    if (limit == forever)
        signalled_.wait(lock, available);
    else if (!signalled_.wait_until(lock, later(std::chrono::steady_clock::now(), limit), available))
        return false;
    --count_;
    return true;
}

Semaphore::Semaphore() : Semaphore(Program::current().engine) {}

Semaphore::Semaphore(Engine& engine) : engine_(&engine), state_(std::make_shared<SemaphoreState>()) {}

// The local copy keeps the state alive if the woken waiter destroys this semaphore before
// notify_one() is done.
void Semaphore::signal() const { std::shared_ptr(state_)->signal(); }

bool Semaphore::wait(Duration limit) const { return tryTake() || engine_->wait(*state_, limit); }

bool Semaphore::tryTake() const { return state_->tryTake(); }

void Condition::wait(std::unique_lock<std::mutex>& lock, const std::function<bool()>& holds) {
    while (!holds()) {
        // Listed before the mutex is released, so a notification that comes ahead of woken.wait()
        // is counted in the semaphore.
        const Semaphore woken = waiters_.emplace_back(engine_);
        lock.unlock();
        woken.wait();
        lock.lock();
    }
}

void Condition::notifyOne() {
    if (waiters_.empty()) return;
    waiters_.back().signal();
    waiters_.pop_back();
}

void Condition::notifyAll() {
    while (!waiters_.empty()) notifyOne();
}
