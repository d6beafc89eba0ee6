/*
 * Holds the program's back-off and the time of the user's last cancel in one shared Throttle,
 * which withThrottle() reaches under its lock. Nothing here delays or stops a request: callers
 * have to ask for the dates and act on them.
 */
#include "VelmarIDAgent/SDVelmarIDThrottle.h"

#include <mutex>

#include "Daemon/status/AccountLog.h"
#include "platform/queues/Program.h"

namespace {

struct Throttle {
    std::mutex mutex;
    int counter = 0;  // seconds
    // `start` is when the back-off ends; unset means there is none.
    std::optional<Instant> start, userCancel;

    void backOff(int seconds) {
        counter = seconds;
        start = Program::current().engine.now() + std::chrono::seconds(seconds);
    }
};

template <class Function>
auto withThrottle(Function function) {
    // Declared before the lock, so the mutex outlives its unlocking. The function must not call
    // back into withThrottle(), because the mutex is not recursive.
    const auto throttle = Program::current().shared<Throttle>();
    const std::lock_guard lock(throttle->mutex);
    return function(*throttle);
}

}  // namespace

void SDVelmarIDThrottleUpdate() {
    const auto [before, after] = withThrottle([](Throttle& throttle) {
        const int old = throttle.counter;
        // From 0 this gives 16, 32 and so on to 65536, then 86400.
        throttle.backOff(throttleSecondsAfter(old));
        return std::pair(old, throttle.counter);
    });
    account_log.info("Updated throttle: %ld -> %ld seconds", before, after);
}

void SDVelmarIDThrottleForceMax() {
    withThrottle([](Throttle& throttle) { throttle.backOff(throttleSecondsMax); });
    account_log.info("Updated throttle to max: %ld seconds", throttleSecondsMax);
}

void SDVelmarIDThrottleReset() {
    account_log.info("Reset throttle");
    withThrottle([](Throttle& throttle) {
        throttle.counter = 0;
        throttle.start.reset();
    });
}

Instant SDVelmarIDThrottleCopyNextDate() {
    const Instant now = Program::current().engine.now();
    // A back-off that has run out still gives its own date, which then lies in the past.
    const Instant next = withThrottle([now](Throttle& throttle) { return throttle.start.value_or(now); });
    account_log.info("Next date: in %f seconds", toSeconds(next - now));
    return next;
}

std::optional<Instant> SDVelmarIDThrottleGetUserCancelDate() {
    return withThrottle([](Throttle& throttle) { return throttle.userCancel; });
}

void SDVelmarIDThrottleUpdateUserCancelDate() {
    withThrottle([](Throttle& throttle) { throttle.userCancel = Program::current().engine.now(); });
}
