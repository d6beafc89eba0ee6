#include "VelmarIDAgent/SDVelmarIDThrottle.h"

#include <mutex>

#include "Daemon/status/AccountLog.h"
#include "platform/queues/Program.h"

namespace {

struct Throttle {
    std::mutex mutex;
    int counter = 0;  // seconds
    std::optional<Date> startDate, userCancelDate;

    void backOff(int seconds) {
        counter = seconds;
        startDate = Program::current().engine.wallTime().plusSeconds(seconds);
    }
};

template <class Function>
auto withThrottle(Function function) {
    const auto throttle = Program::current().shared<Throttle>();
    const std::lock_guard lock(throttle->mutex);
    return function(*throttle);
}

}  // namespace

void SDVelmarIDThrottleUpdate() {
    const auto [before, after] = withThrottle([](Throttle& throttle) {
        const int old = throttle.counter;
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
        throttle.startDate.reset();
    });
}

Date SDVelmarIDThrottleCopyNextDate() {
    const Date now = Program::current().engine.wallTime();
    // The clock may have been set back since.
    const Date next = withThrottle([now](Throttle& throttle) {
        return std::min(throttle.startDate.value_or(now), now.plusSeconds(throttle.counter));
    });
    account_log.info("Next date: %{public}@ in %f seconds", next, next.secondsSince(now));
    return next;
}

std::optional<Date> SDVelmarIDThrottleGetUserCancelDate() {
    return withThrottle([](Throttle& throttle) { return throttle.userCancelDate; });
}

void SDVelmarIDThrottleUpdateUserCancelDate() {
    withThrottle([](Throttle& throttle) { throttle.userCancelDate = Program::current().engine.wallTime(); });
}
