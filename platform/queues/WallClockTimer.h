#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Date.h"

// A one-shot timer for a date. It never fires early, and fires in time also when the clock was set or the computer
// slept; a date that has passed fires at once, though not inside the call. Lives on its queue. After arm(), cancel() or
// its destruction an earlier setting never fires. The handler may destroy the timer.
class WallClockTimer {
public:
    // `clockWasSet` comes while the timer is armed, when somebody has set the clock and the date is still to come.
    WallClockTimer(std::shared_ptr<Queue> queue, Task handler, Task clockWasSet = {});
    WallClockTimer(const WallClockTimer&) = delete;
    ~WallClockTimer();

    void arm(Date date);
    void cancel();
    std::optional<Date> fireDate() const;  // nothing: not armed

private:
    struct State;
    const std::shared_ptr<State> state_;
};

// The task runs on the queue each time when somebody has set the clock. To be called, and cancelled, on that queue too.
[[nodiscard]] Subscription observeClockSettings(std::shared_ptr<Queue> queue, Task clockWasSet);
