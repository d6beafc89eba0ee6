#pragma once

#include "platform/queues/VirtualEngine.h"

// The world's engine as one device sees it: with a wall clock of its own, which may differ from the world's.
class DeviceClock final : public Engine, public SettableWallClock {
public:
    explicit DeviceClock(VirtualEngine& world);

    void setAhead(double seconds);  // of the world's clock; negative: behind it
    double ahead() const { return ahead_; }

    Date wallTime() const override { return world_.wallTime().plusSeconds(ahead_); }
    Subscription observeWallClock(Task wasSet) override;

    Instant now() const override { return world_.now(); }
    void blocking(const Task& task) override { world_.blocking(task); }
    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) override {
        return world_.watch(std::move(descriptor), event, std::move(handler));
    }
    bool runsInParallel() const override { return world_.runsInParallel(); }
    void ready(std::shared_ptr<Queue> queue) override { world_.ready(std::move(queue)); }
    Alarm callAt(Instant when, Task task) override { return world_.callAt(when, std::move(task)); }
    void cancel(Alarm alarm) override { world_.cancel(alarm); }
    bool wait(SemaphoreState& semaphore, Duration limit) override { return world_.wait(semaphore, limit); }

private:
    void tellObservers();

    VirtualEngine& world_;
    double ahead_ = 0;
    std::vector<std::weak_ptr<Task>> observers_;
    const Subscription worldWasSet_;
};
