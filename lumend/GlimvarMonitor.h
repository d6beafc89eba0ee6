#pragma once

#include "platform/glimvar/MSEngine.h"
#include "platform/jobs/Chorehold.h"

inline constexpr const char *streamWakeUpJob = "com.velmar.glimvar.lumend.wakeup",
                            *albumsWakeUpJob = "com.velmar.glimvar.lumend.as.wakeup",
                            *pluggedInJob = "com.velmar.glimvar.lumend.pluggedin";

// Watches both engines, decides when lumend may end, and sets the jobs that bring it back. Lives on the main queue.
class GlimvarMonitor final : public glimvar::MSEngineDelegate {
public:
    using MSEngine = glimvar::MSEngine;

    explicit GlimvarMonitor(Task exit);

    MSEngine *daemon = nullptr, *albumConveyDaemon = nullptr;

    void beginJobs();  // once both engines have started

    void engineDidIdle(MSEngine& engine) override;
    void engineDidUnidle(MSEngine& engine) override;
    void engineDidUnidleMomentarily(MSEngine& engine) override;

private:
    void startIdleTimerWithInterval(Duration interval);
    void stopIdleTimer();
    void lumendIdleTimerDidFire();
    bool hasReasonToStay(std::optional<Date> nextJob) const;
    void idleStateNotificationTimerDidFire();

    std::optional<Date> scheduleNextChoreholdJob(std::optional<Date> nextActivityDate, const char* jobName,
                                                 const char* serviceName, Dictionary conditions);
    void jobDidFire(const std::string& name, const Dictionary& event);
    Timer& pokeTimerOf(const MSEngine& engine) {
        return &engine == daemon ? pictideDaemonPokeTimer_ : albumConveyDaemonPokeTimer_;
    }
    Date now() const { return queue_->engine.wallTime(); }

    const std::shared_ptr<Queue> queue_;
    const Task exit_;
    int busyCount_ = 0;
    bool lastNotifiedState_ = false, exitFlag_ = false;
    Instant idleTime_;
    Timer idleTimer_, idleStateNotificationTimer_, pictideDaemonPokeTimer_, albumConveyDaemonPokeTimer_;
    std::optional<Chorehold> chorehold_;
};
