#pragma once

#include "platform/jobs/JobList.h"
#include "platform/launch/Launcher.h"
#include "platform/queues/Timer.h"
#include "platform/queues/WallClockTimer.h"

namespace jobs {

// The launcher's half of the jobs: has a program started when one of its jobs is due, and tells those that run.
// Lives on the launcher's queue; the launcher outlives it.
class Scheduler final : launch::Agenda {
public:
    explicit Scheduler(launch::Launcher& launcher);
    ~Scheduler() { launcher_.setAgenda(nullptr); }

private:
    bool wants(const std::string& identifier) const override;
    void posted(const std::string& notifyName) override;
    void started(const std::string& identifier) override;
    void ended(const std::string& identifier, int status) override;

    void read();
    void review();

    // A program that has no handler for a job must not be started for it again and again.
    enum class Chance { given, missed };

    launch::Launcher& launcher_;
    const JobList list_;
    std::vector<Entry> entries_, due_;
    std::map<Entry::RunID, Chance> chances_;
    WallClockTimer timer_;
    Timer readAgain_;  // after a failure
};

}  // namespace jobs
