/*
 * Runs queues, alarms and descriptor handlers in virtual time, with one thread at work at a time.
 * A thread that waits or has finished its job gives up the baton, and the scheduler picks who goes
 * on. Signalled waiters come first, then jobs, then waiters whose limit has passed; only when none
 * of these is left does the clock jump to the next deadline. A test drives this from outside the
 * queues: it gives its thread to the scheduler up to some instant and gets it back once everything
 * due by then has run.
 */
#include "platform/queues/VirtualEngine.h"

#include <poll.h>

#include <algorithm>
#include <deque>
#include <list>
#include <map>
#include <thread>

#include "platform/queues/Program.h"
#include "platform/queues/Random.h"
#include "platform/queues/SemaphoreState.h"
#include "platform/queues/ThreadShortage.h"
#include "platform/values/Check.h"

namespace {

constexpr Instant start{1000s};
constexpr Date wallTimeAtStart{1767225600};  // 2026-01-01

// A wait that is still open by then is only kept going by periodic timers.
constexpr Instant endOfTime = start + 24h * 365 * 30;

// What the engine of real programs has when the system gives it no more.
constexpr int threadsOfAProgram = 2;

// How long, in real time, a wait without limit gives the descriptors before it counts as a deadlock.
constexpr int descriptorPatienceMs = 20'000;

// Owned by the watch, while the scheduler keeps only a weak pointer, so dropping the watch ends
// the watching. A handler's job holds its own share while it runs.
struct Watched {
    Descriptor descriptor;
    short events;
    std::function<bool()> handler;
    bool armed = false;
};

struct VirtualWatch final : Watch {
    explicit VirtualWatch(std::shared_ptr<Watched> watched) : watched(std::move(watched)) {}
    void arm() override { watched->armed = true; }
    void disarm() override { watched->armed = false; }
    int descriptor() const override { return watched->descriptor.get(); }

    const std::shared_ptr<Watched> watched;
};

}  // namespace

// Passes one baton between the threads. Whoever gives it up decides who gets it.
class VirtualEngine::Scheduler {
public:
    using Lock = std::unique_lock<std::mutex>;

    // Seed 0 runs the able queues in the order in which they became ready; any other seed draws
    // among them.
    explicit Scheduler(std::uint64_t seed) : shuffled_(seed != 0), random_(seed) {}

    ~Scheduler() {
        // Tasks that still wait must leave their threads first.
        Lock lock(mutex);
        // Repeated because tasks that are let go may set new alarms or wait again. Each round
        // drops the alarms and moves the time to the next limit of a wait.
        do {
            auto dropped = std::exchange(alarms, {});
            lock.unlock();
            // Done without the lock, since destroying a task may run destructors that call the
            // engine.
            dropped.clear();
            lock.lock();
            if (!waiters_.empty() && nextDeadline() == Instant::max()) reportDeadlock();
            settle(lock, waiters_.empty() ? now.load() : nextDeadline());
        } while (!waiters_.empty() || !alarms.empty());
        // Nothing waits any more, so each runner is back among the spare ones. Woken without a job
        // it leaves run(), for which it needs the mutex, hence the unlock before joining.
        for (Seat* runner : spare_) runner->wake();
        lock.unlock();
        for (std::thread& thread : threads_) thread.join();
    }

    // Runs everything that is due up to that time.
    void settle(Lock& lock, Instant until) {
        // There is room for one settler only, and a task on a queue must wait through a semaphore
        // instead.
        CHECK(!settler_ && !Queue::current());
        Seat seat{.deadline = until};
        settler_ = &seat;
        passOn(lock, seat);
    }

    bool wait(Lock& lock, SemaphoreState& semaphore, Duration limit) {
        Seat seat{.semaphore = &semaphore, .deadline = later(now, limit), .queue = Queue::current()};
        waiters_.push_back(&seat);
        passOn(lock, seat);
        // False means that the limit passed first.
        return seat.signalled;
    }

    Instant nextDeadline() const {
        Instant earliest = alarms.empty() ? Instant::max() : alarms.begin()->first.when;
        for (const Seat* waiter : waiters_) earliest = std::min(earliest, waiter->deadline);
        return earliest;
    }

    bool hasWork() const {
        return std::ranges::any_of(ready, [this](const auto& queue) { return hasThreadFor(*queue); });
    }

    std::mutex mutex;
    // Written under the mutex, but atomic because now() reads it without.
    std::atomic<Instant> now = start;
    // Wall time is this offset plus the engine's time. At the start that is 1767225600 - 1000 =
    // 1767224600, so the date comes out right at instant 1000 s.
    std::atomic<double> wallOffset = wallTimeAtStart.since1970 - toSeconds(start.time_since_epoch());
    std::deque<std::shared_ptr<Queue>> ready;
    std::map<Alarm, Task> alarms;
    // Counts from 1 and gives alarms for the same instant different keys.
    std::uint64_t lastAlarm = 0;
    std::vector<std::weak_ptr<Watched>> watches;
    std::vector<std::weak_ptr<Task>> wallClockObservers;

private:
    // A thread without the baton.
    struct Seat {
        void wake() {
            hasBaton = true;
            woken.notify_one();
        }

        SemaphoreState* semaphore = nullptr;
        Instant deadline;
        const Queue* queue = nullptr;
        bool signalled = false;
        Task job;  // for a runner; none tells it to end
        // Remembers a wake that comes before the thread has begun to wait, and tells a real one
        // from a spurious one.
        bool hasBaton = false;
        std::condition_variable woken;
    };

    void passOn(Lock& lock, Seat& own) {
        // Cleared before the choice, since the successor may be this very seat; it is then set
        // again and the wait below ends at once.
        own.hasBaton = false;
        successor().wake();
        own.woken.wait(lock, [&] { return own.hasBaton; });
    }

    Seat& successor() {
        for (;;) {
            // The test itself takes the signal for the waiter and records that. Waiters are asked
            // in the order in which they began to wait.
            if (Seat* waiter = takeWaiter([](Seat& seat) { return seat.signalled = seat.semaphore->tryTake(); }))
                return *waiter;
            if (Task job = nextJob()) return runnerFor(std::move(job));
            // Comes after the jobs, so a task that can run at this same instant may still signal
            // before the wait gives up.
            if (Seat* waiter = takeWaiter([this](Seat& seat) { return seat.deadline <= now.load(); })) return *waiter;

            const Instant deadline = nextDeadline();
            // Strictly less, so that what falls due exactly at the settler's time still runs.
            // Settling until 10 ms with an alarm at 10 ms runs the alarm first; with the next one
            // at 25 ms the clock stops at 10 ms and the settler goes on.
            if (settler_ && settler_->deadline < deadline) {
                now = settler_->deadline;
                return *std::exchange(settler_, nullptr);
            }
            // Without a deadline worth jumping to, only a descriptor can bring news, and that is
            // awaited in real time.
            if (deadline < endOfTime)
                now = deadline;
            else if (Task job = descriptorJob(descriptorPatienceMs))
                return runnerFor(std::move(job));
            else
                reportDeadlock();
        }
    }

    Seat* takeWaiter(const std::function<bool(Seat&)>& mayGoOn) {
        for (Seat* waiter : waiters_) {
            if (!mayGoOn(*waiter)) continue;
            // Erasing within the loop is possible only because the loop is left right after.
            std::erase(waiters_, waiter);
            return waiter;
        }
        return nullptr;
    }

    // Due alarms go before ready queues, and descriptors are looked at, without waiting, only when
    // no queue can run.
    Task nextJob() {
        if (!alarms.empty() && alarms.begin()->first.when <= now.load())
            return std::move(alarms.extract(alarms.begin()).mapped());
        const auto isAble = [this](const auto& queue) { return hasThreadFor(*queue); };
        const std::size_t able = std::ranges::count_if(ready, isAble);
        if (able == 0) return descriptorJob(0);
        std::size_t skipped = shuffled_ ? random_.below(able) : 0;
        // Queues without a thread are passed over without being counted. With three able queues
        // and `skipped` at 1, the first able one lowers it to 0 and the second is taken.
        const auto place =
            std::ranges::find_if(ready, [&](const auto& queue) { return isAble(queue) && skipped-- == 0; });
        Task job = [queue = std::move(*place)] { queue->runTurn(1); };
        ready.erase(place);
        return job;
    }

    bool hasThreadFor(const Queue& queue) const {
        const Program& program = queue.program;
        if (!ThreadShortage::befalls(program.device) || program.ended()) return true;
        // Under a shortage each waiting task of the program occupies one of its two threads, so
        // with two waiting its other queues stay in `ready`. A test's own wait has no queue and
        // does not count.
        return std::ranges::count_if(waiters_, [&](const Seat* waiter) {
                   return waiter->queue && &waiter->queue->program == &program;
               }) < threadsOfAProgram;
    }

    Task descriptorJob(int timeoutMs) {
        // Removing the expired ones first means that each lock() below yields an object and that
        // indices in both vectors agree.
        std::erase_if(watches, [](const auto& weak) { return weak.expired(); });
        std::vector<pollfd> polled;
        for (const auto& weak : watches) {
            const auto watched = weak.lock();
            // poll ignores a negative descriptor and reports no events for it, so an unarmed watch
            // keeps its place in the list.
            polled.push_back({watched->armed ? watched->descriptor.get() : -1, watched->events, 0});
        }
        if (polled.empty() || poll(polled.data(), polled.size(), timeoutMs) <= 0) return {};
        // poll returned more than 0, so some entry has events and the search ends.
        std::size_t index = 0;
        while (!polled[index].revents) ++index;
        return [watched = watches[index].lock()] {
            // Disarmed before the call, so that the descriptor is not picked again while the
            // handler waits. A handler that returns false but arms the watch itself leaves it
            // armed.
            watched->armed = false;
            if (watched->handler()) watched->armed = true;
        };
    }

    Seat& runnerFor(Task job) {
        if (spare_.empty()) {
            // A list, because the new thread keeps a reference to its seat while others are added.
            Seat& seat = runners_.emplace_back();
            spare_.push_back(&seat);
            threads_.emplace_back([this, &seat] { run(seat); });
        }
        Seat& runner = *spare_.back();
        spare_.pop_back();
        runner.job = std::move(job);
        return runner;
    }

    void run(Seat& seat) {
        Lock lock(mutex);
        seat.woken.wait(lock, [&] { return seat.hasBaton; });
        while (seat.job) {
            lock.unlock();
            // Empties the seat and destroys the task without the lock. The empty job is also what
            // later tells the thread to end.
            std::exchange(seat.job, nullptr)();
            lock.lock();
            // Spare before it passes the baton on, so the next job may go to this same thread.
            spare_.push_back(&seat);
            passOn(lock, seat);
        }
    }

    [[noreturn]] void reportDeadlock() const {
        std::string text = "deadlock: nothing will ever wake";
        for (const Seat* waiter : waiters_) text += waiter->queue ? " \"" + waiter->queue->label + '"' : " (the test)";
        fatal(text);
    }

    const bool shuffled_;
    Random random_;
    std::vector<Seat*> waiters_, spare_;
    Seat* settler_ = nullptr;
    std::list<Seat> runners_;
    std::vector<std::thread> threads_;
};

VirtualEngine::VirtualEngine(std::uint64_t seed) : scheduler_(std::make_unique<Scheduler>(seed)) {}

VirtualEngine::~VirtualEngine() = default;

void VirtualEngine::runUntilIdle() { advance({}); }

void VirtualEngine::advance(Duration by) {
    Scheduler::Lock lock(scheduler_->mutex);
    scheduler_->settle(lock, later(now(), by));
}

// Goes from deadline to deadline and asks after each. With a limit of 10 ms and alarms at 4 ms and
// 25 ms it asks at 0, 4 and 10 ms, then returns false.
bool VirtualEngine::advanceUntil(const std::function<bool()>& holds, Duration limit) {
    const Instant end = later(now(), limit);
    for (runUntilIdle(); !holds();) {
        if (now() >= end) return false;
        Scheduler::Lock lock(scheduler_->mutex);
        // holds() may itself have made a queue ready; that runs at the present time before the
        // clock moves.
        const Instant step = scheduler_->hasWork() ? now() : std::min(end, scheduler_->nextDeadline());
        // An alarm may have been set for a time already past, and the clock must not go back.
        scheduler_->settle(lock, std::max(step, now()));
    }
    return true;
}

void VirtualEngine::setWallTime(Date date) {
    // Only the offset changes, so the engine's time and its alarms are not affected.
    scheduler_->wallOffset = date.since1970 - toSeconds(now().time_since_epoch());
    Scheduler::Lock lock(scheduler_->mutex);
    // Copied so that the observers are called without the lock and may use the engine.
    const auto observers = scheduler_->wallClockObservers;
    lock.unlock();
    for (const auto& weak : observers)
        if (const auto observer = weak.lock()) (*observer)();
}

Subscription VirtualEngine::observeWallClock(Task wasSet) {
    const auto observer = std::make_shared<Task>(std::move(wasSet));
    Scheduler::Lock lock(scheduler_->mutex);
    std::erase_if(scheduler_->wallClockObservers, [](const auto& weak) { return weak.expired(); });
    scheduler_->wallClockObservers.push_back(observer);
    // The empty task exists for its capture: the subscription holds the observer, and once it lets
    // go the weak pointer expires.
    return Subscription([observer] {});
}

Instant VirtualEngine::now() const { return scheduler_->now; }

Date VirtualEngine::wallTime() const { return {scheduler_->wallOffset + toSeconds(now().time_since_epoch())}; }

std::unique_ptr<Watch> VirtualEngine::watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) {
    const short events = event == Watch::Event::readable   ? POLLIN
                         : event == Watch::Event::writable ? POLLOUT
                                                           : POLLRDHUP;
    std::shared_ptr<Watched> watched(new Watched{std::move(descriptor), events, std::move(handler)});
    Scheduler::Lock lock(scheduler_->mutex);
    scheduler_->watches.push_back(watched);
    return std::make_unique<VirtualWatch>(watched);
}

void VirtualEngine::ready(std::shared_ptr<Queue> queue) {
    Scheduler::Lock lock(scheduler_->mutex);
    scheduler_->ready.push_back(std::move(queue));
}

Engine::Alarm VirtualEngine::callAt(Instant when, Task task) {
    Scheduler::Lock lock(scheduler_->mutex);
    // Returns the key under which cancel() finds the alarm.
    return scheduler_->alarms.emplace(Alarm{when, ++scheduler_->lastAlarm}, std::move(task)).first->first;
}

void VirtualEngine::cancel(Alarm alarm) {
    Scheduler::Lock lock(scheduler_->mutex);
    const auto removed = scheduler_->alarms.extract(alarm);
    // `removed` would be destroyed before the lock is released, with the task in it, whose
    // destructors may call the engine; hence the explicit unlock.
    lock.unlock();
}

bool VirtualEngine::wait(SemaphoreState& semaphore, Duration limit) {
    Scheduler::Lock lock(scheduler_->mutex);
    return scheduler_->wait(lock, semaphore, limit);
}
