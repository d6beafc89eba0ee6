#pragma once

#include "platform/queues/Engine.h"

// The engine of real programs: one pool of threads that runs the queues and itself waits for descriptors and timers.
// It grows when tasks block (at once when they wait through the engine, else after 10 ms), shrinks to two threads
// when idle, and then makes no system call. What a watch's handler makes ready may wait until that returns, so whoever
// reads and then works for long does so in blocking().
class ThreadEngine final : public Engine {
public:
    explicit ThreadEngine(int width = 0);  // how many tasks compute at once; 0: one for each core
    ~ThreadEngine() override;              // waits for running tasks, drops the others

    // Makes the calling thread one of the pool's, for good. Work posted before is begun without it.
    [[noreturn]] void lendThread();

    Instant now() const override;
    Date wallTime() const override;
    void blocking(const Task& task) override;
    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) override;
    bool runsInParallel() const override { return true; }
    void ready(std::shared_ptr<Queue> queue) override;
    Alarm callAt(Instant when, Task task) override;
    void cancel(Alarm alarm) override;
    bool wait(SemaphoreState& semaphore, Duration limit) override;

private:
    class Pool;
    const std::shared_ptr<Pool> pool_;
};
