/*
 * Declares the delegate that both engines report to. Their idle and unidle calls lead to shared
 * handlers and differ only in the poke timer they pass along, so one count covers both engines
 * while each keeps its own retry. The owner sets the two engine pointers and supplies the task
 * that ends the program.
 */
#pragma once

#include "platform/glimvar/MSAlbumConveyDaemon.h"
#include "platform/glimvar/MSGlimvarDaemon.h"
#include "platform/jobs/Chorehold.h"

inline constexpr const char *streamWakeUpJob = "com.velmar.glimvar.lumend.wakeup",
                            *albumsWakeUpJob = "com.velmar.glimvar.lumend.as.wakeup",
                            *pluggedInJob = "com.velmar.glimvar.lumend.pluggedin";

// Watches both engines, decides when lumend may end, and sets the jobs that bring it back. Lives on the main queue.
class GlimvarMonitor final : public glimvar::MSGlimvarDaemonDelegate, public glimvar::MSAlbumConveyDaemonDelegate {
public:
    using MSEngine = glimvar::MSEngine;

    // The task is called at most once, since exitFlag_ is set before it and turns away later timer
    // events.
    explicit GlimvarMonitor(Task exit);

    // Not owned. Both have to be set before the exit timer or a job event can fire, because the
    // handlers use them without a check.
    MSEngine *daemon = nullptr, *albumConveyDaemon = nullptr;

    void beginJobs();  // once both engines have started

    void glimvarDaemonDidIdle(MSEngine& engine) override { didIdle(engine, pictideDaemonPokeTimer_); }
    void glimvarDaemonDidUnidle(MSEngine&) override { didUnidle(pictideDaemonPokeTimer_); }
    void MSAlbumConveyDaemonDidIdle(MSEngine& engine) override { didIdle(engine, albumConveyDaemonPokeTimer_); }
    void MSAlbumConveyDaemonDidUnidle(MSEngine&) override { didUnidle(albumConveyDaemonPokeTimer_); }
    // Leaves the busy count alone, so no idle call has to follow; it can only put off an exit that
    // is already being timed.
    void MSAlbumConveyDaemonDidUnidleMomentarily(MSEngine&) override { resetIdleTimer(); }

private:
    void didIdle(MSEngine& engine, Timer& pokeTimer);
    void didUnidle(Timer& pokeTimer);
    void resetIdleTimer();
    void startIdleTimerWithInterval(Duration interval);
    void stopIdleTimer();
    void lumendIdleTimerDidFire();
    bool leavesWorkTo(const char* jobName, std::optional<Date> start, MSEngine& engine) const;
    bool hasReasonToStay(std::optional<Date> nextJob) const;
    void idleStateNotificationTimerDidFire();
    void pictideDaemonPokeTimerDidFire() { daemon->retryOutstandingActivities(); }
    void albumConveyDaemonPokeTimerDidFire() { albumConveyDaemon->retryOutstandingActivities(); }

    std::optional<Date> scheduleNextChoreholdJobNextActivityDate(std::optional<Date> nextActivityDate,
                                                                 const char* jobName, const char* serviceName,
                                                                 Dictionary conditions);
    void jobDidFire(const std::string& name, const Dictionary& event);
    // Jobs need wall time because they outlast the process, while the idle timer runs on the
    // engine's own instants.
    Date now() const { return queue_->engine.wallTime(); }

    // Declared before the timers because their construction uses it, and members are initialized
    // in this order.
    const std::shared_ptr<Queue> queue_;
    const Task exit_;
    // The number of engines now busy: 0 lets the exit timer run, 1 or 2 holds it back.
    int busyCount_ = 0;
    bool lastNotifiedState_ = false, exitFlag_ = false;
    // Means something only while idleTimer_ is armed.
    Instant idleTime_;
    Timer idleTimer_, idleStateNotificationTimer_, pictideDaemonPokeTimer_, albumConveyDaemonPokeTimer_;
    // Empty until beginJobs, and emptied again just before the exit task runs.
    std::optional<Chorehold> chorehold_;
};
