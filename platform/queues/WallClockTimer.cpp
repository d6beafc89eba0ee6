/*
 * Fires a handler once the wall clock has reached a date. Each wake-up, whether the time ran out
 * or the clock was set, comes to look() on the timer's queue, which compares the date with the
 * clock and either fires or waits anew. The wait is a kernel timer, or a monotonic countdown where
 * that fails or the engine's clock is settable.
 */
#include "platform/queues/WallClockTimer.h"

#include <sys/timerfd.h>

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/queues/SettableWallClock.h"
#include "platform/queues/Timer.h"

struct WallClockTimer::State : std::enable_shared_from_this<State> {
    // More than a date's rounding, so that a look never comes just before its date.
    static constexpr Duration margin = 1us;

    State(std::shared_ptr<Queue> queue, Task handler, Task clockWasSet)
        : queue(std::move(queue)),
          engine(this->queue->program.engine),
          handler(std::move(handler)),
          clockWasSet(std::move(clockWasSet)) {}

    Task lookLater() {
        return [queue = queue, task = weakly(this, [](State& state) { state.look(); })] { queue->async(task); };
    }

    void look() {
        // A look that was queued before stop() finds no date.
        if (!date) return;
        if (engine.wallTime() < *date) {
            wait();
            if (clockWasSet) clockWasSet();
            return;
        }
        // Comes first, as the handler may arm the timer again or destroy it; no member is touched
        // afterwards.
        stop();
        handler();
    }

    void wait() {
        if (auto* clock = dynamic_cast<SettableWallClock*>(&engine)) {
            clockSettings = clock->observeWallClock(lookLater());
        } else if (waitInKernel()) {
            return;
        }
        const Instant due = later(engine.now(), fromSeconds(date->secondsSince(engine.wallTime())));
        countdown.emplace(queue, lookLater()).armAt(later(due, margin));
    }

    bool waitInKernel() {
        // A zero time would disarm the kernel's timer and a negative one is invalid, so Date{-5}
        // becomes 1.000001 s after 1970, long past and due at once.
        const Duration time = std::clamp(fromSeconds(date->since1970), Duration(1s), forever - margin) + margin;
        const itimerspec setting{{}, {time / 1s, (time % 1s).count()}};
        Descriptor timer(timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK));
        // CANCEL_ON_SET makes the descriptor readable also when the clock is set, so one watch
        // serves both.
        if (!timer || timerfd_settime(timer.get(), TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &setting, nullptr) != 0)
            return false;
        expiry = engine.watch(std::move(timer), Watch::Event::readable, [look = lookLater()] {
            look();
            return false;
        });
        expiry->arm();
        return true;
    }

    void stop() {
        date.reset();
        expiry.reset();
        countdown.reset();
        clockSettings.cancel();
    }

    const std::shared_ptr<Queue> queue;
    Engine& engine;
    const Task handler, clockWasSet;

    std::optional<Date> date;
    std::unique_ptr<Watch> expiry;
    std::optional<Timer> countdown;  // where the kernel cannot wait for us
    Subscription clockSettings;
};

WallClockTimer::WallClockTimer(std::shared_ptr<Queue> queue, Task handler, Task clockWasSet)
    : state_(std::make_shared<State>(std::move(queue), std::move(handler), std::move(clockWasSet))) {}

WallClockTimer::~WallClockTimer() { cancel(); }

void WallClockTimer::arm(Date date) {
    state_->stop();
    state_->date = date;
    // Not look(), which would call the handler inside arm() for a date that has passed.
    state_->wait();
}

void WallClockTimer::cancel() { state_->stop(); }

std::optional<Date> WallClockTimer::fireDate() const { return state_->date; }

Subscription observeClockSettings(std::shared_ptr<Queue> queue, Task clockWasSet) {
    // In the year 2128: a look before then finds it still ahead, waits again and reports the
    // setting.
    constexpr Date farAway{5e9};
    const Task never = [] {};
    const auto timer = std::make_shared<WallClockTimer>(std::move(queue), never, std::move(clockWasSet));
    timer->arm(farAway);
    return Subscription([timer] {});
}
