/*
 * Builds activities on top of jobs. Registering calls the handler for a check-in, where criteria
 * can be set, and then hears the job of the same name, wrapping each run in an Activity. The
 * criteria are stored encoded in the job's user info, by which a later call recognises them.
 */
#include "platform/jobs/Activity.h"

#include <algorithm>

#include "platform/jobs/JobList.h"
#include "platform/kondu/LauncherLine.h"

namespace jobs {

Subscription Activity::registerActivity(std::string identifier, std::shared_ptr<Queue> queue, Handler handler) {
    const auto runs = std::make_shared<Subscription>();
    const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
    queue->async([=, weak = std::weak_ptr(runs)] {
        // The returned subscription owns `runs`. If it is let go of before this block runs, there
        // is no check-in.
        const auto held = weak.lock();
        if (!held) return;
        handler(std::make_shared<Activity>(identifier, State::checkIn, nullptr));
        *held = handle(identifier, queue, [handler](Run run) {
            const auto activity = std::make_shared<Activity>(run.job.name, State::run, std::move(run.end));
            handler(activity);
            if (activity->state() == State::run) activity->setState(State::done);
        });
        // By now handle() has begun a transaction of its own, so there is no gap between the two.
        transaction->cancel();
    });
    return Subscription([runs] {});
}

bool Activity::setState(State state) {
    // A check-in has no end and is refused here, as is a step backwards or to the same state.
    if (!end_ || state <= state_) return false;
    state_ = state;
    if (state == State::done) std::exchange(end_, nullptr)();
    return true;
}

void Activity::setCriteria(const Criteria& given) const {
    const std::optional<Job> known = find(identifier);
    // Adding the job again would set its start anew, so a program that restarts often would keep
    // putting its run off.
    if (known && recordFields::decode<Criteria>(known->userInfo) == given) return;
    const auto first = static_cast<double>(given.delay.value_or(given.interval));
    Job job{.name = identifier,
            .start = Device::current().engine.wallTime().plusSeconds(first),
            .conditions = {.externalPower = !given.allowBattery, .unlockedSinceBoot = given.requiresClassC},
            .userInfo = recordFields::encode(given)};
    if (given.repeating) job.intervalSeconds = given.interval;
    if (given.requireNetworkConnectivity) job.conditions.network = Conditions::Network::any;
    // This comes after the line above so that the stricter condition wins when both are asked for.
    if (given.requireInexpensiveNetworkConnectivity) job.conditions.network = Conditions::Network::notCellular;
    if (const auto added = add(std::move(job)); !added)
        jobsLog.error("%{public}s cannot be scheduled: %{public}@", identifier, added.error());
}

}  // namespace jobs
