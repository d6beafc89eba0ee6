#pragma once

#include <mutex>

#include "platform/queues/Engine.h"

// Runs a program's main queue on the thread that owns the loop, for hosts that need that (a user-interface toolkit).
// Clock, timers and descriptors stay the pool's. See runHostedProgram().
class MainLoop final : public Engine {
public:
    explicit MainLoop(Engine& pool);

    int descriptor() const { return due_.get(); }  // readable when something is due
    void runDue();                                 // at most 64 tasks, then back to the host

    Instant now() const override { return pool_.now(); }
    Date wallTime() const override { return pool_.wallTime(); }
    void blocking(const Task& task) override { pool_.blocking(task); }
    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) override {
        return pool_.watch(std::move(descriptor), event, std::move(handler));
    }
    bool runsInParallel() const override { return pool_.runsInParallel(); }
    void ready(std::shared_ptr<Queue> queue) override;
    bool bindsToThread() const override { return true; }
    Alarm callAt(Instant when, Task task) override { return pool_.callAt(when, std::move(task)); }
    void cancel(Alarm alarm) override { pool_.cancel(alarm); }
    bool wait(SemaphoreState& semaphore, Duration limit) override { return pool_.wait(semaphore, limit); }

private:
    Engine& pool_;
    const Descriptor due_;
    std::mutex mutex_;
    std::shared_ptr<Queue> ready_;  // set exactly while the descriptor is readable
};
