#pragma once

#include "platform/jobs/Jobs.h"

namespace jobs {

inline constexpr std::int64_t oneHourInterval = 3600, oneDayInterval = 86400;

// When an activity is to run. Times are seconds.
struct Criteria {
    bool repeating = false;
    std::int64_t interval = 0;
    std::optional<std::int64_t> delay;  // of the first run; without it one interval
    bool allowBattery = false;
    bool requireNetworkConnectivity = false, requireInexpensiveNetworkConnectivity = false;
    bool requiresClassC = false;  // the device was unlocked since its start
    Dictionary hints;             // priority, grace period and the like: they are kept, and change nothing

    bool operator==(const Criteria&) const = default;
    static void fields(auto& criteria, auto field) {
        field("repeating", criteria.repeating);
        field("interval", criteria.interval);
        field("delay", criteria.delay);
        field("allow-battery", criteria.allowBattery);
        field("network", criteria.requireNetworkConnectivity);
        field("inexpensive-network", criteria.requireInexpensiveNetworkConnectivity);
        field("class-c", criteria.requiresClassC);
        field("hints", criteria.hints);
    }
};

// One call of an activity's handler: its check-in, or a run. An activity is a job whose name is its identifier.
// Lives on the handler's queue. A run that continues holds a transaction until it is done or let go of.
class Activity {
public:
    enum class State { checkIn, run, continuing, done };
    using Handler = std::function<void(const std::shared_ptr<Activity>&)>;

    // The handler comes for the check-in, and then for each run. One that returns from a run without having set
    // `continuing` is done.
    static Subscription registerActivity(std::string identifier, std::shared_ptr<Queue> queue, Handler handler);

    Activity(std::string identifier, State state, Task end)
        : identifier(std::move(identifier)), state_(state), end_(std::move(end)) {}

    State state() const { return state_; }
    bool setState(State state);  // only from a run onwards

    // They outlast the program. The same again leave the next time as it is.
    void setCriteria(const Criteria& criteria) const;

    const std::string identifier;

private:
    State state_;
    Task end_;
};

}  // namespace jobs
