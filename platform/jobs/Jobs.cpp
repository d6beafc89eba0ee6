/*
 * Keeps the running program's jobs in the device's shared list and gives those that are due to its
 * handlers. Adding, removing and finding touch entries with the program's own identifier. A
 * handler looks through the list once after it is registered and again at each post of the due
 * name. It remembers the runs it has given, and a run's end goes back into the list through
 * finish().
 */
#include "platform/jobs/Jobs.h"

#include <cmath>
#include <set>

#include "platform/jobs/JobList.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"

namespace jobs {
namespace {

constexpr double intervalSecondsMin = 1;

std::string ownIdentifier() { return kondu::LauncherLine::current()->self().bundle; }

bool isProper(const Job& job) {
    const auto isTime = [](const std::optional<Date>& time) { return !time || std::isfinite(time->since1970); };
    // A job without an interval passes as if it had the smallest. The limit also keeps
    // moveBeyond() from dividing by zero.
    const double interval = job.intervalSeconds.value_or(intervalSecondsMin);
    return !job.name.empty() && isTime(job.start) && isTime(job.end) && std::isfinite(interval) &&
           interval >= intervalSecondsMin && std::isfinite(job.conditions.pluggedInSeconds.value_or(0)) &&
           !(job.standing && (job.end || job.intervalSeconds));
}

// Matches by token and run count, not by name: a job added anew under the same name is spared, and
// a second call for the same run finds nothing.
void finish(const Entry& ended, bool expired) {
    const Date now = Device::current().engine.wallTime();
    const Result<void> stored = JobList().change([&](std::vector<Entry>& entries) {
        for (Entry& entry : entries)
            if (entry.run() == ended.run() && entry.intervalSeconds && !expired) return entry.moveBeyond(now);
        std::erase_if(entries, [&](const Entry& entry) { return entry.run() == ended.run(); });
    });
    if (!stored) jobsLog.error("The end of %{public}s cannot be stored: %{public}@", ended.name, stored.error());
}

// One handler, and the runs that it was given. Lives on the handler's queue.
struct Handling {
    // A run that was given stays known while it is listed, even if its conditions lapse, so their
    // return does not give it again. IDs that have left the list are dropped.
    void look() {
        const Circumstances now = Circumstances::of(Device::current());
        std::set<Entry::RunID> stillGiven;
        std::vector<Entry> fresh;
        for (Entry& entry : JobList().read()) {
            if (entry.program != program || entry.standing || (!name.empty() && entry.name != name)) continue;
            const bool isFresh = !given.contains(entry.run());
            if (isFresh && !entry.isDue(now)) continue;
            stillGiven.insert(entry.run());
            if (isFresh) fresh.push_back(std::move(entry));
        }
        // Remembered before the handlers are called, since they may end runs or add jobs.
        given = std::move(stillGiven);
        for (const Entry& entry : fresh) give(entry, entry.hasExpired(now.time));
    }

    void give(const Entry& entry, bool expired) const {
        const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
        // The end is stored before the transaction is cancelled, so the program is still held
        // while it writes. Copies of the task share that transaction.
        handler({entry, expired, [entry, expired, transaction] {
                     finish(entry, expired);
                     transaction->cancel();
                 }});
    }

    std::string program, name;
    std::function<void(Run)> handler;
    std::set<Entry::RunID> given;
};

}  // namespace

Result<void> add(Job job) {
    const std::string program = ownIdentifier();
    if (program.empty()) return posixError(posix::notPermitted, "only a program with a manifest has jobs");
    if (!isProper(job)) return posixError(posix::invalidArgument, "the job has no name, or times that make no sense");

    Device& device = Device::current();
    const Circumstances now = Circumstances::of(device);
    // The fresh token makes this another job than one it replaces.
    Entry added{std::move(job), program, device.random.uuid().text()};
    added.start = added.start.value_or(now.time);
    added.setAt = now.time;
    // Notes whether power is absent right now. If it is connected, this stretch won't count as
    // being plugged in.
    added.followPower(now);
    // Removal and insertion are one change, so no reader finds the job missing in between.
    return JobList().change([&](std::vector<Entry>& entries) {
        std::erase_if(entries,
                      [&](const Entry& entry) { return entry.program == program && entry.name == added.name; });
        entries.push_back(added);
    });
}

Result<void> remove(std::string_view name) {
    return JobList().change([name, program = ownIdentifier()](std::vector<Entry>& entries) {
        std::erase_if(entries, [&](const Entry& entry) { return entry.program == program && entry.name == name; });
    });
}

std::optional<Job> find(std::string_view name) {
    const std::string program = ownIdentifier();
    for (const Entry& entry : JobList().read())
        if (entry.program == program && entry.name == name) return entry;
    return std::nullopt;
}

Subscription handle(std::string name, std::shared_ptr<Queue> queue, std::function<void(Run)> handler) {
    const auto handling = std::make_shared<Handling>(Handling{ownIdentifier(), std::move(name), std::move(handler)});
    // Holds the handling weakly, so that the subscription decides how long it lives. The lock
    // keeps it alive through a look in which the handler lets go of the subscription.
    const Task look = [weak = std::weak_ptr(handling)] {
        if (const auto held = weak.lock()) held->look();
    };
    const auto posts = std::make_shared<Subscription>(NotifyName(dueName).observe(queue, look));
    // Finds jobs that fell due before anyone observed. The transaction lasts as long as this
    // block, and so covers the first look.
    queue->async([look, starting = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction())] {
        look();
    });
    // The task does nothing: what it captures is what keeps the handler and its observation alive.
    return Subscription([handling, posts] {});
}

}  // namespace jobs
