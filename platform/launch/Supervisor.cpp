/*
 * Decides when a program runs and holds its work until that is confirmed. deliver() numbers each
 * piece and keeps it in waiting_, so what one life leaves unconfirmed can go to the next.
 * startIfNeeded() weighs the manifest, the waiting work and isWanted_; attach() then hands the new
 * member all that waits. ended() turns to a successor, or judges the past life to decide whether
 * the next start is put off.
 */
#include "platform/launch/Supervisor.h"

#include <algorithm>
#include <cerrno>

#include "platform/queues/Program.h"

namespace launch {
namespace {

constexpr Duration earlyFailure = 10s, shortLife = 1s;
constexpr int shortLivesMax = 3;

// The system is short of something; the program would start at another time.
bool isPassing(const Error& error) {
    const int codes[] = {posix::tryAgain, posix::noMemory, posix::fromErrno(EMFILE), posix::fromErrno(ENFILE)};
    return std::ranges::any_of(codes, [&](int code) { return error.is(posix::domain, code); });
}

}  // namespace

Supervisor::Supervisor(Manifest given, Spawn spawn, std::function<bool()> isWanted)
    : manifest(std::move(given)),
      spawn_(std::move(spawn)),
      isWanted_(std::move(isWanted)),
      queue_(Program::current().mainQueue),
      nextStart_(queue_, [this] { startIfNeeded(); }) {
    // Later, so that the program finds the names of all manifests.
    if (manifest.runAtLoad || manifest.keepAlive || isWanted_()) queue_->async(lifetime_.guard([this] { startNow(); }));
}

bool Supervisor::wakesNobody(const Message& work) const {
    return std::ranges::count(manifest.noWakeServices, work.fields.get("service", "")) > 0;
}

void Supervisor::deliver(Message work) {
    if (stopped_ || (wakesNobody(work) && !(member_ && member_->takesWork()))) return;
    const auto isSameEvent = [&](const auto& entry) {
        return entry.second.op() == op::event && entry.second.fields.at("name") == work.fields.at("name");
    };
    if (work.op() == op::event) {
        const auto same = std::ranges::find_if(waiting_, isSameEvent);
        // The same event waits unconfirmed, so the repeat is only noted. Three repeats while
        // number 5 waits lead to one further delivery, made by confirmed() under a new number.
        if (same != waiting_.end()) return void(repeated_.insert(same->first));
    }
    if (waiting_.size() >= waitingMax)
        return launcherLog.error("Too many wait for %{public}s: one more is turned away", manifest.identifier);

    work.fields["number"] = ++lastWork_;
    // Kept even when it is sent at once. If the member is already leaving, the work is only
    // stored, and waits for the next life.
    waiting_[lastWork_] = work;
    if (member_ && member_->takesWork()) member_->send(std::move(work));
    startIfNeeded();
}

void Supervisor::confirmed(std::uint64_t number) {
    const auto work = waiting_.extract(number);
    if (!work) return;
    hasServed_ = true;
    if (repeated_.erase(number)) deliver(work.mapped());
}

void Supervisor::startIfNeeded() {
    const bool needed = manifest.keepAlive || (manifest.runAtLoad && !hasStarted_) ||
                        (manifest.restartAfterCrash && crashed_) || !waiting_.empty() || isWanted_();
    // New work does not shorten a delay after a failure: nextStart_ calls this again when its time
    // comes.
    if (needed && !nextStart_.isWaiting()) startNow();
}

void Supervisor::startNow() {
    if (member_ || stopped_) return;
    const Result<Member*> member = spawn_(manifest);
    if (member) return attach(**member);
    launcherLog.error("%{public}s cannot be started: %{public}s", manifest.identifier, member.error().text);
    // Its clients are told, and may try again; an event comes only once.
    if (!isPassing(member.error()))
        std::erase_if(waiting_, [](const auto& entry) { return entry.second.op() != op::event; });
    nextStart_.failed();
}

void Supervisor::attach(Member& member) {
    member_ = &member;
    member.supervisor = this;
    startedAt_ = queue_->engine.now();
    hasStarted_ = true;
    hasServed_ = false;
    nextStart_.cancel();
    member.welcome();
    // The new member gets each waiting event now, after all the repeats noted so far, so these
    // need no delivery of their own.
    repeated_.clear();
    for (const auto& [number, work] : waiting_) member.send(work);
}

void Supervisor::takeOver(Member& member) {
    if (!member_) return attach(member);
    member.supervisor = this;
    successors_.push_back(&member);
    // The newcomer gets neither welcome nor work until ended() reports that the running member has
    // gone.
    member_->end(endingGrace);
}

void Supervisor::ended(Member& member, int status) {
    // A successor that ends before its turn leaves the running member untouched.
    if (&member != member_) return void(successors_.remove(&member));
    member_ = nullptr;
    // This work may not start the program. Left in waiting_, it would make startIfNeeded() do just
    // that.
    std::erase_if(waiting_, [this](const auto& entry) { return wakesNobody(entry.second); });
    if (stopped_) return;
    if (!successors_.empty()) {
        attach(*successors_.front());
        successors_.pop_front();
        // With more successors behind it, this one is told to end at once, and so on until the
        // last, which stays.
        if (!successors_.empty()) member_->end(endingGrace);
        return;
    }

    const Duration life = queue_->engine.now() - startedAt_;
    const bool didItsWork = member.endIsPlanned() && hasServed_;
    // Counts short lives in a row, even those with status 0: 0.2 s, 0.5 s and 0.3 s make 3 and put
    // off the next start, while a life of 2 s sets the count to 0. So does a planned end after
    // confirmed work, however short the life.
    shortLives_ = life < shortLife && !didItsWork ? shortLives_ + 1 : 0;
    crashed_ = status != 0 && !member.endIsPlanned();
    // A crash after 4 s puts off the next start; after 12 s it does not.
    if ((crashed_ && life < earlyFailure) || shortLives_ >= shortLivesMax) return nextStart_.failed();
    nextStart_.succeeded();
    startIfNeeded();
}

void Supervisor::stop() {
    // From here on deliver() drops new work and startNow() starts nothing; a member that still
    // runs is not ended here.
    stopped_ = true;
    waiting_.clear();
}

}  // namespace launch
