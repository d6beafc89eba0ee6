/*
 * Translates between dictionaries of attributes and jobs. Adding turns attributes into a job's
 * times and conditions and keeps the whole dictionary as its user info, which copying returns. Due
 * jobs come back through one subscription as events, and a job that cannot be added gives an event
 * too.
 */
#include "platform/jobs/Chorehold.h"

#include "platform/jobs/JobList.h"
#include "platform/jobs/Jobs.h"

// The empty name hears all of the program's jobs. The argument has been moved from by then, so
// runs_ has to be initialised after queue_.
Chorehold::Chorehold(std::shared_ptr<Queue> queue, Handler handler)
    : queue_(std::move(queue)),
      handler_(std::move(handler)),
      runs_(jobs::handle("", queue_, [this](const jobs::Run& run) {
          handler_(run.job.name,
                   {{kChoreholdJobStatus, run.expired ? 0 : kChoreholdJobDue}, {kChoreholdJobExpired, run.expired}});
          // The end follows the handler, so a job whose handler crashes is still stored and comes
          // again in the next life.
          run.end();
      })) {}

void Chorehold::addJob(const std::string& name, const Dictionary& attributes) {
    using enum jobs::Conditions::Network;
    // Attributes count from 2001 and Date from 1970, hence the shift. A missing time stays empty.
    const auto time = [&](std::string_view key) -> std::optional<Date> {
        const std::optional<double> seconds = attributes.at(key).to<double>();
        return seconds ? std::optional(Date{Date::referenceSince1970 + *seconds}) : std::nullopt;
    };
    const bool needsNetwork = attributes.get(kChoreholdNetworkRequired, false);
    // Without a required network the cellular and roaming attributes have no effect.
    const jobs::Conditions conditions{
        .network = !needsNetwork                                      ? none
                   : attributes.get(kChoreholdCellularAllowed, false) ? any
                                                                      : notCellular,
        .notWhileRoaming = needsNetwork && !attributes.get(kChoreholdAllowedDuringRoaming, false),
        .batteryPercentMin = attributes.get(kChoreholdRequiredBatteryLevel, 0.0),
        .pluggedInSeconds = attributes.at(kChoreholdPowerPluggedinTime).to<double>()};
    if (!jobs::add({.name = name,
                    .start = time(kChoreholdJobWindowStartTime),
                    .end = time(kChoreholdJobWindowEndTime),
                    .conditions = conditions,
                    .userInfo = attributes}))
        queue_->async(lifetime_.guard([this, name] {
            handler_(name, {{kChoreholdJobStatus, kChoreholdJobRefused}, {kChoreholdJobExpired, false}});
        }));
}

void Chorehold::removeJob(const std::string& name) {
    if (const Error error = jobs::remove(name).error())
        jobs::jobsLog.error("%{public}s stays: %{public}@", name, error);
}

std::optional<Dictionary> Chorehold::copyJob(const std::string& name) const {
    const std::optional<jobs::Job> job = jobs::find(name);
    return job ? std::optional(job->userInfo) : std::nullopt;
}
