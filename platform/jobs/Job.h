#pragma once

#include "platform/values/RecordFields.h"

namespace jobs {

struct Conditions {
    enum class Network : std::uint8_t { none, any, notCellular };

    Network network = Network::none;
    bool notWhileRoaming = false;  // counts only without Wi-Fi
    double batteryPercentMin = 0;
    bool externalPower = false;
    std::optional<double> pluggedInSeconds;  // power was connected after the job was added, and has stayed so long
    bool unlockedSinceBoot = false;

    bool operator==(const Conditions&) const = default;
    static void fields(auto& conditions, auto field) {
        field("network", conditions.network);
        field("not-while-roaming", conditions.notWhileRoaming);
        field("battery", conditions.batteryPercentMin);
        field("external-power", conditions.externalPower);
        field("plugged-in", conditions.pluggedInSeconds);
        field("unlocked-since-boot", conditions.unlockedSinceBoot);
    }
};

// Work for which the launcher starts a program. All times are by the wall clock.
struct Job {
    std::string name;
    std::optional<Date> start;              // nothing: now. Of a repeating job it moves on after each run
    std::optional<Date> end;                // then it comes as expired, whatever its conditions
    std::optional<double> intervalSeconds;  // runs that were missed make one run
    Conditions conditions;
    // It has no handler: while it is due its program is started whenever that isn't running, until it is removed.
    bool standing = false;
    Dictionary userInfo;

    bool operator==(const Job&) const = default;
    static void fields(auto& job, auto field) {
        field("name", job.name);
        field("start", job.start);
        field("end", job.end);
        field("interval", job.intervalSeconds);
        field("conditions", job.conditions);
        field("standing", job.standing);
        field("user-info", job.userInfo);
    }
};

}  // namespace jobs
