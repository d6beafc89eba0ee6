/*
 * Runs queues on a pool of threads that share one epoll instance. Each thread loops in work(): it
 * runs a turn of a ready queue while fewer than width_ threads are busy, and otherwise sleeps in
 * epoll_wait() until a wake-up, the timer for the earliest alarm or a watched descriptor rouses
 * it. A thread that begins a turn or a declared wait first sees to it that another is left
 * waiting, and starts one if need be. The pool's mutex guards its lists and counts and is released
 * around tasks and handlers.
 */
#include "platform/queues/ThreadEngine.h"

#include <malloc.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <deque>
#include <map>
#include <optional>
#include <thread>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/queues/SemaphoreState.h"
#include "platform/values/Check.h"
#include "platform/values/HiddenMutex.h"

namespace {

constexpr int tasksPerTurn = 64;
constexpr int threadsKept = 2;
constexpr int stallMs = 10, surplusMs = 3000;
constexpr Duration shortageCheck = 100ms;

// What epoll reports; higher numbers are watches.
enum : std::uint64_t { wakeEvent, timerEvent };

// What this thread is doing for its pool.
enum class Role {
    none,
    turn,
    handler,  // soon returns, and then runs the queue that it makes ready, so no other thread is woken for that
};
thread_local Role role = Role::none;

}  // namespace

class ThreadEngine::Pool : public std::enable_shared_from_this<Pool> {
public:
    enum class Thread { own, lent };

    explicit Pool(int width) : width_(width) {
        CHECK(epoll_ && wake_ && timer_);
        // Edge-triggered: nobody reads these two.
        CHECK(control(EPOLL_CTL_ADD, wake_.get(), EPOLLIN | EPOLLET, wakeEvent));
        CHECK(control(EPOLL_CTL_ADD, timer_.get(), EPOLLIN | EPOLLET, timerEvent));
    }

    void stop() {
        Lock lock(mutex_);
        stopping_ = true;
        wake();
        // The threads are joined without the mutex, which they need in order to leave. One wake-up
        // is enough, since each thread that leaves the loop in work() wakes the next.
        auto threads = std::exchange(ownThreads_, {});
        lock.unlock();
        for (auto& [id, thread] : threads) thread.join();

        lock.lock();
        // Moved out and destroyed after the unlock, because destroying a task can call back into
        // the pool.
        const auto queues = std::move(ready_);
        const auto alarms = std::move(alarms_);
        lock.unlock();
    }

    void work(Thread thread) {
        Lock lock(mutex_);
        // keepOneWaiting() has already counted an own thread in threads_ and waiting_, while a
        // lent one is new to the counts.
        thread == Thread::lent ? ++threads_ : --waiting_;
        while (!stopping_) {
            // At the limit a further turn begins only when none has begun for stallMs, so that
            // tasks which hold their threads for long do not stop the other queues.
            if (!ready_.empty() && (busy_ < width_ || isStalled())) {
                runTurn(lock);
                continue;
            }
            const bool guarding = !ready_.empty();
            const bool surplus = thread == Thread::own && threads_ > threadsKept;
            epoll_event event{};
            ++waiting_;
            guards_ += guarding;
            lock.unlock();
            const int events = epoll_wait(epoll_.get(), &event, 1, guarding ? stallMs : surplus ? surplusMs : -1);
            lock.lock();
            --waiting_;
            guards_ -= guarding;

            if (events > 0 && event.data.u64 != wakeEvent) handle(lock, event.data.u64);
            // waiting_ no longer includes this thread, so somebody else is left to wait. Once
            // stop() has taken the thread map, retire() would find no entry there.
            if (events == 0 && !guarding && ready_.empty() && threads_ > threadsKept && waiting_ > 0 && !stopping_)
                return retire(lock);
        }
        wake();  // the next thread
    }

    void ready(std::shared_ptr<Queue> queue) {
        giveThrough(queue.get());
        Lock lock(mutex_);
        ready_.push_back(std::move(queue));
        if (role == Role::handler)
            role = Role::none;  // it can run only one
        else
            callForHelp(lock);
    }

    // While the system gives no further thread, nobody may be left to bring the signal.
    bool wait(SemaphoreState& semaphore, Duration limit) {
        for (; isShortOfThreads_ && limit > shortageCheck; limit -= shortageCheck) {
            // While the shortage lasts, a limit of 250 ms goes by as 100, 100 and, after the loop,
            // 50.
            if (semaphore.blockThread(shortageCheck)) return true;
            const Lock lock(mutex_);
            keepOneWaiting();
        }
        return semaphore.blockThread(limit);
    }

    void blocking(const Task& task) {
        const Role before = std::exchange(role, Role::none);
        Lock lock(mutex_);
        // A turn gives up its place among the busy, so that another can begin. On the way back the
        // place is taken again without asking, and busy_ may exceed width_ for a time.
        busy_ -= before == Role::turn;
        callForHelp(lock);
        const Subscription comeBack([this, before] {  // also when the task throws
            const Lock again(mutex_);
            busy_ += before == Role::turn;
            role = before;
        });
        task();
    }

    Alarm callAt(Instant when, Task task) {
        Lock lock(mutex_);
        const Alarm alarm{when, ++lastNumber_};
        giveThrough(&alarms_.emplace(alarm, std::move(task)).first->second);
        setTimer();
        keepOneWaiting();
        return alarm;
    }

    void cancel(Alarm alarm) {
        Lock lock(mutex_);
        // An alarm that runAlarms() has already taken out is not found here, and its task still
        // runs.
        const auto removed = alarms_.extract(alarm);
        if (removed) takeThrough(&removed.mapped());
        setTimer();
        lock.unlock();
    }

    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) {
        const std::uint32_t events = event == Watch::Event::readable   ? EPOLLIN
                                     : event == Watch::Event::writable ? EPOLLOUT
                                                                       : EPOLLRDHUP;
        Lock lock(mutex_);
        const std::shared_ptr<Watched> watched(
            new Watched{++lastNumber_, std::move(descriptor), events, std::move(handler)});
        watches_[watched->number] = watched;
        keepOneWaiting();
        return std::make_unique<PoolWatch>(shared_from_this(), watched);
    }

private:
    using Lock = std::unique_lock<HiddenMutex>;

    struct Watched {
        const std::uint64_t number;
        const Descriptor descriptor;
        const std::uint32_t events;
        const std::function<bool()> handler;
        // Guards the flags below. tellKernel() can take the pool's mutex while this one is held,
        // so nobody may lock this one while holding the pool's.
        std::mutex mutex;
        bool armed = false, running = false, registered = false, removed = false;
    };

    struct PoolWatch final : Watch {
        PoolWatch(std::shared_ptr<Pool> pool, std::shared_ptr<Watched> watched)
            : pool(std::move(pool)), watched(std::move(watched)) {}
        ~PoolWatch() override { pool->remove(*watched); }
        void arm() override { pool->setArmed(*watched, true); }
        void disarm() override { pool->setArmed(*watched, false); }
        int descriptor() const override { return watched->descriptor.get(); }

        const std::shared_ptr<Pool> pool;
        const std::shared_ptr<Watched> watched;
    };

    bool control(int operation, int descriptor, std::uint32_t events, std::uint64_t number) {
        epoll_event event{events, {.u64 = number}};
        return epoll_ctl(epoll_.get(), operation, descriptor, &event) == 0;
    }

    void wake() { eventfd_write(wake_.get(), 1); }

    void keepOneWaiting() {
        if (waiting_ > 0 || stopping_) return;
        std::thread thread;
        try {
            thread = std::thread([self = shared_from_this()] { self->work(Thread::own); });
        } catch (const std::system_error&) {
            isShortOfThreads_ = true;  // the others carry on with what there is to do
            return;
        }
        isShortOfThreads_ = false;
        // Counted as waiting before it runs, so that the next call does not start another. The new
        // thread needs the mutex to go on, and by then it is in the map.
        ++threads_;
        ++waiting_;
        const std::thread::id id = thread.get_id();
        ownThreads_[id] = std::move(thread);
    }

    // Ends a surplus thread. Unlocks.
    void retire(Lock& lock) {
        // Out of the map, the thread is no longer joined by stop(), so it is detached. The pool
        // stays alive through the pointer that the thread's function holds.
        ownThreads_.extract(std::this_thread::get_id()).mapped().detach();
        const bool quietAgain = --threads_ == threadsKept;
        lock.unlock();
        if (quietAgain) malloc_trim(0);
    }

    // Whether no turn has begun for a while. Asked only while queues are ready and all threads are busy.
    bool isStalled() {
        const Instant now = std::chrono::steady_clock::now();
        // The first question starts the clock and is answered with no. A guard asks again some 10
        // ms later, unless runTurn() has reset the clock by then.
        if (!stalledSince_) stalledSince_ = now;
        return now - *stalledSince_ >= stallMs * 1ms;
    }

    // Sees to it that somebody waits, and takes or guards the queues that are ready. Unlocks.
    void callForHelp(Lock& lock) {
        // Worked out before keepOneWaiting() adds to waiting_, since a new thread looks at ready_
        // before it sleeps and needs no wake-up. At the limit one guard is enough.
        const bool needed = waiting_ > 0 && !ready_.empty() && (busy_ < width_ || guards_ == 0);
        keepOneWaiting();
        lock.unlock();
        if (needed) wake();
    }

    void runTurn(Lock& lock) {
        auto queue = std::move(ready_.front());
        ready_.pop_front();
        ++busy_;
        stalledSince_.reset();
        callForHelp(lock);
        takeThrough(queue.get());
        role = Role::turn;
        queue->runTurn(tasksPerTurn);
        // This may be the last owner, so the queue is let go before the mutex is taken.
        queue.reset();
        role = Role::none;
        lock.lock();
        --busy_;
    }

    void handle(Lock& lock, std::uint64_t number) {
        if (threads_ <= width_) keepOneWaiting();
        role = Role::handler;
        if (number == timerEvent)
            runAlarms(lock);
        else
            runWatch(lock, number);
        role = Role::none;
    }

    // One thread at a time, or an alarm could overtake an earlier one.
    void runAlarms(Lock& lock) {
        if (std::exchange(runningAlarms_, true)) return;
        timerSetTo_ = Instant::max();
        const Instant now = std::chrono::steady_clock::now();
        while (!alarms_.empty() && alarms_.begin()->first.when <= now) {
            auto due = alarms_.extract(alarms_.begin());
            takeThrough(&due.mapped());
            Task task = std::move(due.mapped());
            lock.unlock();
            std::exchange(task, nullptr)();
            lock.lock();
        }
        // setTimer() has done nothing during the run, so the flag is cleared first and the timer
        // then set for whatever is now the earliest.
        runningAlarms_ = false;
        setTimer();
    }

    void setTimer() {
        if (runningAlarms_) return;
        const Instant earliest = alarms_.empty() ? Instant::max() : alarms_.begin()->first.when;
        if (std::exchange(timerSetTo_, earliest) == earliest) return;
        // Zero turns the timer off and so stands for no alarm, and a real time is at least 1 ns. A
        // time of 1.5 s is set as 1 s and 500000000 ns.
        const Duration time = earliest == Instant::max() ? 0ns : std::max(earliest.time_since_epoch(), 1ns);
        const itimerspec setting{{}, {time / 1s, (time % 1s).count()}};
        timerfd_settime(timer_.get(), TFD_TIMER_ABSTIME, &setting, nullptr);
    }

    void runWatch(Lock& lock, std::uint64_t number) {
        const auto found = watches_.find(number);
        if (found == watches_.end()) return;
        auto watched = found->second;
        lock.unlock();
        // Each arming is good for one run. While the handler runs, setArmed() changes only the
        // flag, and the end of the run tells the kernel. An arm() during the run counts even if
        // the handler returns false.
        if (std::unique_lock own(watched->mutex); !watched->running && std::exchange(watched->armed, false)) {
            watched->running = true;
            own.unlock();
            const bool again = watched->handler();
            own.lock();
            watched->running = false;
            watched->armed |= again;
            if (watched->armed) tellKernel(*watched);
        }
        watched.reset();
        lock.lock();
    }

    void setArmed(Watched& watched, bool armed) {
        const std::lock_guard own(watched.mutex);
        if (std::exchange(watched.armed, armed) != armed && !watched.running) tellKernel(watched);
    }

    void tellKernel(Watched& watched) {
        if (watched.removed) return;
        // With EPOLLONESHOT a descriptor falls silent after one event, so that no second thread
        // gets the same one, until EPOLL_CTL_MOD opens it again.
        const std::uint32_t events = (watched.armed ? watched.events : 0) | EPOLLONESHOT;
        const int operation = watched.registered ? EPOLL_CTL_MOD : EPOLL_CTL_ADD;
        watched.registered = control(operation, watched.descriptor.get(), events, watched.number);
        if (watched.registered || !watched.armed) return;
        // epoll refuses plain files, which are always ready.
        callAt(std::chrono::steady_clock::now(), [this, number = watched.number] {
            Lock lock(mutex_);
            // Looked up by number, because the watch may be gone when the alarm goes off.
            runWatch(lock, number);
        });
    }

    void remove(Watched& watched) {
        {
            const std::lock_guard own(watched.mutex);
            // A handler running on another thread is not waited for. When it returns, this flag
            // keeps the descriptor from being registered again.
            watched.removed = true;
            watched.armed = false;
            if (watched.registered) control(EPOLL_CTL_DEL, watched.descriptor.get(), 0, 0);
        }
        Lock lock(mutex_);
        watches_.erase(watched.number);
    }

    const int width_;
    const Descriptor epoll_{epoll_create1(EPOLL_CLOEXEC)};
    const Descriptor wake_{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    const Descriptor timer_{timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)};

    HiddenMutex mutex_;
    std::deque<std::shared_ptr<Queue>> ready_;
    std::map<Alarm, Task> alarms_;
    Instant timerSetTo_ = Instant::max();
    std::map<std::uint64_t, std::shared_ptr<Watched>> watches_;
    // The first number given is 2, past wakeEvent and timerEvent, which share the epoll data with
    // the watches.
    std::uint64_t lastNumber_ = timerEvent;
    std::optional<Instant> stalledSince_;
    int threads_ = 0;
    int waiting_ = 0;  // in epoll_wait, or just starting
    int guards_ = 0;   // of these: looking out for a stall
    int busy_ = 0;     // in a turn, and not in a declared wait
    bool runningAlarms_ = false, stopping_ = false;
    std::atomic<bool> isShortOfThreads_ = false;
    std::map<std::thread::id, std::thread> ownThreads_;
};

// A width of 0 means one per processor but at least threadsKept, also where hardware_concurrency()
// answers 0.
ThreadEngine::ThreadEngine(int width)
    : pool_(std::make_shared<Pool>(width ? width : std::max<int>(threadsKept, std::thread::hardware_concurrency()))) {}

ThreadEngine::~ThreadEngine() { pool_->stop(); }

void ThreadEngine::lendThread() {
    // Comes back only when the pool is stopping: a lent thread waits without the surplus limit and
    // so does not retire, and stop() does not join it.
    pool_->work(Pool::Thread::lent);
    fatal("the engine was destroyed under a lent thread");
}

Instant ThreadEngine::now() const { return std::chrono::steady_clock::now(); }

Date ThreadEngine::wallTime() const { return {toSeconds(std::chrono::system_clock::now().time_since_epoch())}; }

void ThreadEngine::blocking(const Task& task) { pool_->blocking(task); }

std::unique_ptr<Watch> ThreadEngine::watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) {
    return pool_->watch(std::move(descriptor), event, std::move(handler));
}

void ThreadEngine::ready(std::shared_ptr<Queue> queue) { pool_->ready(std::move(queue)); }

Engine::Alarm ThreadEngine::callAt(Instant when, Task task) { return pool_->callAt(when, std::move(task)); }

void ThreadEngine::cancel(Alarm alarm) { pool_->cancel(alarm); }

bool ThreadEngine::wait(SemaphoreState& semaphore, Duration limit) {
    bool signalled = false;
    // Declared as blocking, so that another queue's turn can take this thread's place meanwhile.
    blocking([&] { signalled = pool_->wait(semaphore, limit); });
    return signalled;
}
