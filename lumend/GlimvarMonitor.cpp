/*
 * Decides when the daemon may quit and stores the jobs that start it again. The idle and unidle
 * calls of both engines move one shared count, and its return to zero arms the exit timer. When
 * that fires, each engine's next activity date becomes a job, and the program either ends or looks
 * again after a longer stay. beginJobs has to run before that, because it creates the job store
 * that the timer's handler uses. Separate timers poke each engine to retry and tell other
 * processes about the busy state.
 */
#include "lumend/GlimvarMonitor.h"

#include <algorithm>

#include "lumend/Adapter.h"
#include "platform/launch/NotifyName.h"

namespace {

// The stay of 1800 s is the same half hour that hasReasonToStay uses as its limit for a retry
// worth waiting for.
constexpr Duration exitDelay = 40s, stayTime = 1800s, pokeDelayMin = 300s, idleStateDelay = 1s;

Dictionary withWindow(Dictionary attributes, Date start, Date end) {
    // The window is counted in seconds from the reference date, not from 1970. leavesWorkTo
    // repeats this subtraction to compare the stored start, so both have to change together.
    attributes[kChoreholdJobWindowStartTime] = start.since1970 - Date::referenceSince1970;
    attributes[kChoreholdJobWindowEndTime] = end.since1970 - Date::referenceSince1970;
    attributes[kChoreholdNetworkRequired] = true;
    return attributes;
}

Date aDayAfter(Date date) { return date.plusSeconds(Date::secondsPerDay); }

}  // namespace

GlimvarMonitor::GlimvarMonitor(Task exit)
    : queue_(Program::current().mainQueue),
      exit_(std::move(exit)),
      idleTimer_(queue_, [this] { lumendIdleTimerDidFire(); }),
      idleStateNotificationTimer_(queue_, [this] { idleStateNotificationTimerDidFire(); }),
      pictideDaemonPokeTimer_(queue_, [this] { pictideDaemonPokeTimerDidFire(); }),
      albumConveyDaemonPokeTimer_(queue_, [this] { albumConveyDaemonPokeTimerDidFire(); }) {}

// Adding it anew makes it another job, so the one that has started the program gives no second event.
void GlimvarMonitor::beginJobs() {
    chorehold_.emplace(queue_, std::bind_front(&GlimvarMonitor::jobDidFire, this));
    // Only a job that is already there is replaced; if there is none, nothing is added.
    if (chorehold_->copyJob(streamWakeUpJob))
        chorehold_->addJob(streamWakeUpJob, withWindow({{kChoreholdCellularAllowed, false}}, now(), aDayAfter(now())));
}

void GlimvarMonitor::startIdleTimerWithInterval(Duration interval) {
    lumendLog.debug("Starting idle check timer with an interval of %.1f seconds.", toSeconds(interval));
    // The end is kept beside the timer because resetIdleTimer needs to know how much time is left.
    idleTimer_.armAt(idleTime_ = later(queue_->engine.now(), interval));
}

void GlimvarMonitor::stopIdleTimer() {
    lumendLog.debug("Stopping idle timer");
    idleTimer_.cancel();
}

void GlimvarMonitor::didUnidle(Timer& pokeTimer) {
    pokeTimer.cancel();
    // Only the step from 0 to 1 goes on. If the stream is busy already and the albums follow, the
    // count goes from 1 to 2 and the exit timer has been stopped before.
    if (busyCount_++ != 0) return;
    lumendLog.debug("Daemon unidled.");
    stopIdleTimer();
    idleStateNotificationTimer_.arm(idleStateDelay);
}

void GlimvarMonitor::didIdle(MSEngine& engine, Timer& pokeTimer) {
    // Each engine gets its own retry even while the other is busy, hence before the count is
    // checked. Work due in 20 s or overdue is poked after 300 s, work due in 900 s after 900 s.
    if (const std::optional<Date> next = engine.nextActivityDate())
        pokeTimer.arm(std::max(fromSeconds(next->secondsSince(now())), pokeDelayMin));
    // With both engines busy the first to finish takes the count from 2 to 1 and stops here. This
    // needs an unidle call before each idle call, or the count would miss zero.
    if (--busyCount_ != 0) return;
    lumendLog.debug("Daemon idled.");
    if (queue_->program.shared<glimvar::MSPauseManager>()->isPaused())
        lumendLog.debug("Not starting exit timer because daemon is paused.");
    else
        startIdleTimerWithInterval(exitDelay);
    idleStateNotificationTimer_.arm(idleStateDelay);
}

void GlimvarMonitor::resetIdleTimer() {
    // Only an armed timer with less than 40 s left is moved. With 10 s left it goes back to 40 s,
    // while a long stay with 1500 s left is not shortened.
    if (!idleTimer_.armed() || idleTime_ - queue_->engine.now() >= exitDelay) return;
    lumendLog.debug("Extending exit timer period.");
    startIdleTimerWithInterval(exitDelay);
}

void GlimvarMonitor::idleStateNotificationTimerDidFire() {
    if (std::exchange(lastNotifiedState_, daemon->isBusy()) == lastNotifiedState_) return;
    lumendLog.debug("Sending idle state polling notification");
    NotifyName(glimvar::kMSIdleStateDidChangeNotification).post();
}

std::optional<Date> GlimvarMonitor::scheduleNextChoreholdJobNextActivityDate(std::optional<Date> nextActivityDate,
                                                                             const char* jobName,
                                                                             const char* serviceName,
                                                                             Dictionary conditions) {
    lumendLog.info("Checking on job state for %{public}@", serviceName);
    const std::optional<Dictionary> job = chorehold_->copyJob(jobName);
    if (!nextActivityDate) {
        lumendLog.info(
            job ? "No more scheduled jobs for %{public}@. Unscheduling." : "No jobs scheduled for %{public}@.",
            serviceName);
        // Without a next activity a job from earlier would start the program for nothing, so it
        // has to go.
        chorehold_->removeJob(jobName);
        return std::nullopt;
    }
    // An overdue date is moved up to now: work due five minutes ago gets a window that opens at
    // once. The caller needs this adjusted start, not the engine's date, to check what was stored.
    const Date start = std::max(*nextActivityDate, now());
    lumendLog.info("Scheduling Pictide job for %{public}@", start);
    conditions[kChoreholdRequiredBatteryLevel] = 20.0;
    chorehold_->addJob(jobName, withWindow(std::move(conditions), start, aDayAfter(start)));
    return start;
}

void GlimvarMonitor::lumendIdleTimerDidFire() {
    if (exitFlag_) return;
    lumendLog.debug("Idle timer fired.");
    const auto stream = scheduleNextChoreholdJobNextActivityDate(daemon->nextActivityDate(), streamWakeUpJob, "Pictide",
                                                                 {{kChoreholdCellularAllowed, false}});
    const auto albums = scheduleNextChoreholdJobNextActivityDate(
        albumConveyDaemon->nextActivityDate(), albumsWakeUpJob, "Group Album",
        {{kChoreholdCellularAllowed, true}, {kChoreholdAllowedDuringRoaming, true}});
    // Removed in any case and added again only if some work is left, so no job for external power
    // outlasts the work.
    chorehold_->removeJob(pluggedInJob);
    lumendLog.notice(stream || albums ? "Monitoring for external power." : "Not monitoring for external power.");
    if (stream || albums) {
        chorehold_->addJob(pluggedInJob,
                           withWindow({{kChoreholdPowerPluggedinTime, 2.0}, {kChoreholdCellularAllowed, false}},
                                      now().plusSeconds(10), aDayAfter(now())));
        // An empty optional compares less than any date, so a plain minimum would choose the
        // engine that has no work. The minimum is therefore taken only when both have a start.
        if (hasReasonToStay(stream && albums ? std::min(stream, albums) : stream ? stream : albums))
            return startIdleTimerWithInterval(stayTime);
    }

    // Quitting with a job missing could leave nothing to bring the program back. It stays, and the
    // whole round is tried again after 1800 s.
    if (!leavesWorkTo(streamWakeUpJob, stream, *daemon) || !leavesWorkTo(albumsWakeUpJob, albums, *albumConveyDaemon)) {
        lumendLog.error("The jobs cannot be stored. Not quitting.");
        return startIdleTimerWithInterval(stayTime);
    }
    exitFlag_ = true;
    chorehold_.reset();  // a job that is due from now on is the next life's
    lumendLog.debug("Checking for idle on main loop");
    exit_();
}

// Until the job is stored the standing one is all that brings the work back, and would do so at once.
bool GlimvarMonitor::leavesWorkTo(const char* jobName, std::optional<Date> start, MSEngine& engine) const {
    const std::optional<Dictionary> job = chorehold_->copyJob(jobName);
    const auto stored = job ? job->at(kChoreholdJobWindowStartTime).to<double>() : std::nullopt;
    // The stored start has to equal the requested one exactly, and with no start requested none
    // may be stored. The standing job is released only after this comparison holds, so the order
    // of the two operands matters.
    return stored == (start ? std::optional(start->since1970 - Date::referenceSince1970) : std::nullopt) &&
           engine.releaseStandingJob();
}

// Needs a date, which it reads without a check; the caller asks only when at least one job has a
// start.
bool GlimvarMonitor::hasReasonToStay(std::optional<Date> nextJob) const {
    if (daemon->isWaitingForAuth() || albumConveyDaemon->isWaitingForAuth()) {
        lumendLog.notice("We are waiting for the user to refresh their Nimbrel passcode. Not quitting.");
        return true;
    }
    if (queue_->program.shared<glimvar::MSAlertManager>()->isAnyUp()) {
        lumendLog.notice("An alert waits for the user. Not quitting.");
        return true;
    }
    const double seconds = nextJob->secondsSince(now());
    // With a retry pending, a job 600 s away is worth waiting for. One that is due now, or 1800 s
    // or more away, is left to start the program again.
    if (seconds <= 0 || seconds >= toSeconds(stayTime) ||
        !(daemon->isInRetryState() || albumConveyDaemon->isInRetryState()))
        return false;
    lumendLog.notice(
        "We have retries pending. The next event is scheduled for %@, which is less than 30 minutes away. Not "
        "quitting.",
        nextJob);
    return true;
}

void GlimvarMonitor::jobDidFire(const std::string& name, const Dictionary& event) {
    lumendLog.info("Got notification for job %s", name);
    const auto status = event.get(kChoreholdJobStatus, std::int64_t{0});
    // An expired job counts as due whatever its status says, so work whose window has passed is
    // still looked at.
    const bool isDue = status == kChoreholdJobDue || event.get(kChoreholdJobExpired, false);
    if (name == pluggedInJob && isDue) {
        lumendLog.info("Checking for pending activities because external power has been applied.");
        daemon->retryOutstandingActivities();
        albumConveyDaemon->retryOutstandingActivities();
    }
    // The job for external power ends here, having poked both engines; the rest concerns the one
    // engine that the name belongs to.
    if (name != streamWakeUpJob && name != albumsWakeUpJob) return;

    const char* service = name == streamWakeUpJob ? "Pictide" : "Shared Pictide";
    lumendLog.info("Chorehold sent %{public}s event status: %llu...", service, status);
    if (isDue) {
        lumendLog.info("...checking for pending %{public}s activities.", service);
        (name == streamWakeUpJob ? daemon : albumConveyDaemon)->retryOutstandingActivities();
    } else if (status == kChoreholdJobRefused) {
        lumendLog.error("Chorehold could not schedule the next %{public}s task.", service);
    } else {
        lumendLog.info("...ignoring.");
    }
}
