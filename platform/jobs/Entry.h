#pragma once

#include "platform/jobs/Job.h"

class Device;

namespace jobs {

// All on which it hangs whether a job is due.
struct Circumstances {
    Date time;
    bool wifi = false, cellular = false, roaming = false, externalPower = false, unlockedSinceBoot = false;
    double batteryPercent = 0;

    static Circumstances of(const Device& device);
};

// A job as it is stored. The launcher, its program and the `device` tool all judge it by these functions.
struct Entry : Job {
    using RunID = std::pair<std::string, std::int64_t>;

    std::string program;
    std::string token;          // tells it from an earlier job of its name
    std::optional<Date> setAt;  // when its times were
    std::int64_t runs = 0;
    bool forced = false;  // by `device job run`
    bool wasUnplugged = false;
    std::optional<Date> pluggedInAt;

    RunID run() const { return {token, runs}; }
    std::vector<std::string> unmetConditions(const Circumstances& now) const;  // in plain words
    bool hasExpired(Date now) const { return end && now >= *end; }
    bool isDue(const Circumstances& now) const;
    std::optional<Date> nextChange(Date now) const;  // when time alone may next make it due

    void followPower(const Circumstances& now);
    void moveBeyond(Date now);

    bool operator==(const Entry&) const = default;
    static void fields(auto& entry, auto field) {
        Job::fields(entry, field);
        field("program", entry.program);
        field("token", entry.token);
        field("added-at", entry.setAt);
        field("runs", entry.runs);
        field("forced", entry.forced);
        field("was-unplugged", entry.wasUnplugged);
        field("plugged-in-at", entry.pluggedInAt);
    }

private:
    bool hasStarted(Date now) const;
    std::optional<Date> pluggedInLongEnoughAt() const;
};

}  // namespace jobs
