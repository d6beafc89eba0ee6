#pragma once

#include "platform/queues/Engine.h"
#include "platform/queues/SettableWallClock.h"

// The engine of tests: one task at a time, in an order that repeats, on a clock that moves only when nothing is
// left to do. A task that waits keeps its thread and another thread carries on, so waits may overlap in any order;
// still only one thread runs at any moment. The test's own thread takes part: nothing runs unless it is inside
// runUntilIdle(), advance() or a wait. A wait that can never end aborts and names the waiting queues.
class VirtualEngine final : public Engine, public SettableWallClock {
public:
    // With a seed other than 0 the next queue is picked at random; else they take turns.
    explicit VirtualEngine(std::uint64_t seed = 0);
    ~VirtualEngine() override;

    void runUntilIdle();        // looks at the descriptors when all queues are idle
    void advance(Duration by);  // from deadline to deadline, settling at each
    // Like advance(), but stops as soon as all is settled and the condition holds; answers whether it does.
    bool advanceUntil(const std::function<bool()>& holds, Duration limit);
    void setWallTime(Date date);  // the monotonic clock stays
    Subscription observeWallClock(Task wasSet) override;

    Instant now() const override;
    Date wallTime() const override;
    void blocking(const Task& task) override { task(); }
    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) override;
    bool runsInParallel() const override { return false; }
    void ready(std::shared_ptr<Queue> queue) override;
    Alarm callAt(Instant when, Task task) override;
    void cancel(Alarm alarm) override;
    bool wait(SemaphoreState& semaphore, Duration limit) override;

private:
    class Scheduler;
    const std::unique_ptr<Scheduler> scheduler_;
};
