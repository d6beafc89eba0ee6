/*
 * Starts programs through the launcher when their jobs fall due. News of changed jobs, or the end
 * of a program, leads to read, which loads the list and hands over to review; the timer and
 * changed facts lead to review directly. That rebuilds due_, arms the timer for the next change
 * and has the launcher start what wants approves. The launcher reports back through started and
 * ended, which note in chances_ how a due run has fared.
 */
#include "platform/jobs/Scheduler.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace jobs {

namespace {
constexpr Duration pauseAfterFailure = 10s;
}

Scheduler::Scheduler(launch::Launcher& launcher)
    : launcher_(launcher),
      timer_(
          Program::current().mainQueue, [this] { review(); }, [this] { review(); }),
      readAgain_(Program::current().mainQueue, [this] { read(); }) {
    launcher_.setAgenda(this);
    read();
}

// A run marked given still counts as wanted, so a program that ended with a failure status may be
// started again for it. One marked missed does not.
bool Scheduler::wants(const std::string& identifier) const {
    return std::ranges::any_of(due_, [&](const Entry& entry) {
        const auto chance = chances_.find(entry.run());
        return entry.program == identifier && (chance == chances_.end() || chance->second != Chance::missed);
    });
}

void Scheduler::posted(const std::string& notifyName) {
    if (notifyName == changedName) read();
    if (notifyName == factsChangedName && !entries_.empty()) review();
}

void Scheduler::started(const std::string& identifier) {
    for (const Entry& entry : due_)
        if (entry.program == identifier && !entry.standing) chances_[entry.run()] = Chance::given;
}

void Scheduler::ended(const std::string& identifier, int status) {
    for (const Entry& entry : due_)
        if (entry.program == identifier && status == 0 && chances_.contains(entry.run()))
            chances_[entry.run()] = Chance::missed;
    read();  // it may have died between a write and its post
}

void Scheduler::read() {
    Result<std::vector<Entry>> listed = list_.load();
    if (!listed) {
        jobsLog.error("The jobs cannot be read: %{public}@", listed.error());
        return readAgain_.arm(pauseAfterFailure);
    }
    readAgain_.cancel();
    const bool hadNone = std::exchange(entries_, *std::move(listed)).empty();
    if (!hadNone || !entries_.empty()) review();
}

void Scheduler::review() {
    const Circumstances now = Circumstances::of(Device::current());
    const auto follow = [&](std::vector<Entry>& entries) {
        for (Entry& entry : entries) entry.followPower(now);
    };
    // The copy shows whether power has changed an entry, and only then is the list stored. The
    // same function is applied to the stored list, so entries_ is not written over it.
    const std::vector<Entry> before = entries_;
    follow(entries_);
    if (entries_ != before && !list_.change(follow)) jobsLog.error("The state of the jobs cannot be stored");

    due_.clear();
    std::optional<Date> next;
    for (const Entry& entry : entries_) {
        if (entry.isDue(now))
            due_.push_back(entry);
        else if (const auto change = entry.nextChange(now.time); change && (!next || change < next))
            next = change;
    }
    // Marks go with their runs, which keeps chances_ from growing.
    std::erase_if(chances_, [&](const auto& chance) { return !std::ranges::count(due_, chance.first, &Entry::run); });
    if (next)
        timer_.arm(*next);
    else
        timer_.cancel();

    // all_of holds for an empty list, so nothing is posted when no job is due.
    if (!std::ranges::all_of(due_, &Entry::standing)) launcher_.post(dueName);
    launcher_.startWanted();
}

}  // namespace jobs
