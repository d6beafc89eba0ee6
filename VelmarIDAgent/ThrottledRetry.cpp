#include "VelmarIDAgent/ThrottledRetry.h"

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/metrics/Metrics.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFVelmarIDErrors.h"

namespace {
constexpr std::uint64_t retrySecondsWithoutBackOff = 3600;
}

void ThrottledRetry::ensureThrottledRetryTimerStarted(const Error& failure) {
    if (timer_) return account_log.info("Throttled retry already scheduled");
    if (!state_->agentEnabled) return account_log.info("VXA disabled");
    const auto seconds = std::clamp<std::uint64_t>(secondsUntilRetry(failure), throttleSecondsMin, throttleSecondsMax);
    timer_.emplace(SFMainQueue(), [this] {
        account_log.info("Throttled retry timer fired");
        ensureThrottledRetryTimerStopped();
        retry_();
    });
    timer_->arm(std::chrono::seconds(seconds));
    account_log.info("Started throttled retry timer with delay: %d seconds", seconds);
}

std::uint64_t ThrottledRetry::secondsUntilRetry(const Error& failure) {
    // With a wrong clock this goes on for ever, and each answer resets the throttle. So it has a count of its own.
    if (!failure) return dueAgainSeconds_ = throttleSecondsAfter(dueAgainSeconds_);
    if (const auto suggested = failure.userInfo.get(SFVelmarIDErrorUserInfoRetryDelaySecondsKey, std::uint64_t{0})) {
        account_log.info("Using server suggested delay of %d seconds", suggested);
        return suggested;
    }
    SDVelmarIDThrottleUpdate();
    const auto seconds =
        metrics::clampTo<std::uint64_t>(toSeconds(SDVelmarIDThrottleCopyNextDate() - Device::current().engine.now()));
    return seconds == 0 ? retrySecondsWithoutBackOff : seconds;
}

void ThrottledRetry::ensureThrottledRetryTimerStopped() {
    if (!timer_) return;
    timer_.reset();
    account_log.info("Stopped throttled retry timer");
}
