/*
 * Judges whether a stored job is due and when that may change. The facts and the clock are first
 * gathered into Circumstances, against which an entry's start, end and conditions are held. Two
 * functions change the entry, one following the power supply and one moving a repeating job on;
 * storing the result is left to the caller.
 */
#include "platform/jobs/Entry.h"

#include <cmath>

#include "platform/log/Log.h"
#include "platform/power/PowerFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/StoredDate.h"

namespace jobs {

Circumstances Circumstances::of(const Device& device) {
    const Facts facts = Facts(device).snapshot();
    // Airplane mode outweighs both radio settings, which may still be on.
    const bool radiosOn = !facts.get(facts::airplaneMode);
    return {.time = device.engine.wallTime(),
            .wifi = radiosOn && facts.get(facts::wifi),
            .cellular = radiosOn && facts.get(facts::cellularData),
            .roaming = facts.get(facts::roaming),
            .externalPower = facts.get(facts::externalPower),
            .unlockedSinceBoot = facts.wasUnlockedSinceBoot(),
            .batteryPercent = static_cast<double>(facts.get(facts::batteryLevel))};
}

std::optional<Date> Entry::pluggedInLongEnoughAt() const {
    if (!pluggedInAt || !conditions.pluggedInSeconds) return std::nullopt;
    return pluggedInAt->plusSeconds(*conditions.pluggedInSeconds);
}

std::vector<std::string> Entry::unmetConditions(const Circumstances& now) const {
    using enum Conditions::Network;
    const std::optional<Date> pluggedIn = pluggedInLongEnoughAt();
    std::vector<std::string> unmet;
    if (conditions.network == any && !now.wifi && !now.cellular) unmet.push_back("a network");
    if (conditions.network == notCellular && !now.wifi) unmet.push_back("Wi-Fi");
    if (conditions.notWhileRoaming && now.roaming && !now.wifi) unmet.push_back("the end of roaming");
    if (now.batteryPercent < conditions.batteryPercentMin)
        unmet.push_back(formatText("a battery level of %.0f %%", conditions.batteryPercentMin));
    if (conditions.externalPower && !now.externalPower) unmet.push_back("external power");
    if (conditions.pluggedInSeconds &&
        !(now.externalPower && pluggedIn && hasCome(*pluggedIn, now.time, *conditions.pluggedInSeconds)))
        unmet.push_back("being plugged in");
    if (conditions.unlockedSinceBoot && !now.unlockedSinceBoot) unmet.push_back("the first unlock");
    return unmet;
}

// One that a clock which ran ahead has set comes at once, rather than as much too late.
bool Entry::hasStarted(Date now) const { return now >= start || (setAt && liesAhead(*setAt, now)); }

bool Entry::isDue(const Circumstances& now) const {
    // Being forced or expired passes over the start and all conditions.
    return forced || hasExpired(now.time) || (hasStarted(now.time) && unmetConditions(now).empty());
}

std::optional<Date> Entry::nextChange(Date now) const {
    std::optional<Date> next;
    for (const std::optional<Date>& time : {start, end, pluggedInLongEnoughAt()})
        if (time > now && (!next || time < next)) next = time;
    return next;
}

void Entry::followPower(const Circumstances& now) {
    if (!conditions.pluggedInSeconds) return;
    // Power that was already connected when the job was added does not count: it must first be
    // seen gone. While it stays connected, later calls keep the first time.
    if (!now.externalPower) {
        wasUnplugged = true;
        pluggedInAt.reset();
    } else if (wasUnplugged && !pluggedInAt) {
        pluggedInAt = now.time;
    }
}

// The entry must have an interval. The raised count gives the next run a new ID, which tells it
// from the one just ended.
void Entry::moveBeyond(Date now) {
    ++runs;
    forced = false;
    setAt = now;
    // A start can still lie ahead after a forced run or when the clock was set back. It is then
    // kept, but no further away than one interval.
    const Date from = start.value_or(now), latest = now.plusSeconds(*intervalSeconds);
    if (from <= now)
        start = from.plusSeconds((std::floor(now.secondsSince(from) / *intervalSeconds) + 1) * *intervalSeconds);
    else
        start = std::min(from, latest);
}

}  // namespace jobs
