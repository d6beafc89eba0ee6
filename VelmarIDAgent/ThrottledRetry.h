#pragma once

#include "VelmarIDAgent/AgentState.h"
#include "platform/queues/Timer.h"

// Has the agent look again some time after the account server has failed, or has answered to no avail. Lives on the
// main queue.
class ThrottledRetry {
public:
    ThrottledRetry(const AgentState& state, Task retry) : state_(state), retry_(std::move(retry)) {}

    // Without a failure the server has answered, but with what is due again or not trusted.
    void ensureThrottledRetryTimerStarted(const Error& failure);
    void ensureThrottledRetryTimerStopped();
    bool isScheduled() const { return timer_.has_value(); }
    void answersHelped() { dueAgainSeconds_ = 0; }

private:
    std::uint64_t secondsUntilRetry(const Error& failure);

    const AgentState& state_;
    const Task retry_;
    std::optional<Timer> timer_;
    int dueAgainSeconds_ = 0;  // the last wait after an answer that was due as it came; 0 once all is good
};
