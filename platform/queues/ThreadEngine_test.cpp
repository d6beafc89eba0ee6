/*
 * Exercises a pool two tasks wide with real threads, real clocks and real descriptors. In the
 * fixture's tests, tasks signal one shared semaphore and the test body waits for a known number of
 * signals before it looks at what the tasks wrote. That order is why plain ints, strings and
 * vectors serve as records. The two death tests need a process of their own: one takes away the
 * right to make threads, the other provokes a data race on purpose.
 */
#include "platform/queues/ThreadEngine.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <latch>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/HiddenMutex.h"

namespace {

struct Threads : testing::Test {
    // Takes the signals one by one and gives up at the first that fails to come. The 60 s hold for
    // each signal, not for all together.
    bool signalled(int times) {
        while (times--)
            if (!done.wait(60s)) return false;
        return true;
    }

    // Members are destroyed in reverse order, so the program goes before the device and the engine
    // it was built on.
    ThreadEngine engine{2};
    Device device{engine, {}};
    Semaphore done{engine};
    Program program{device, "test"};
};

TEST_F(Threads, KeepQueuesSerialUnderLoad) {
    const auto target = program.makeQueue("target");
    // Not atomic: every increment runs on the target queue, directly or through an own queue that
    // targets it. Two at once could lose one and spoil the total.
    int count = 0;
    for (int poster = 0; poster < 8; ++poster) {
        program.background([&, own = program.makeQueue("own", target)] {
            for (int task = 0; task < 2000; ++task) own->async([&] { ++count; });
            for (int task = 0; task < 100; ++task) target->sync([&] { ++count; });
            // Posted behind the 2000 tasks of the same queue, so its signal means that they have
            // run; the 100 sync calls have returned before. Each poster thus adds 2100, and eight
            // add 16,800.
            own->async([&] { done.signal(); });
        });
    }
    ASSERT_TRUE(signalled(8));
    EXPECT_EQ(count, 8 * 2100);
}

TEST_F(Threads, GrowWhenTasksBlockWithOrWithoutSayingSo) {
    for (const bool declared : {true, false}) {
        // Nobody gets past the latch until all 12 tasks have begun, so a pool that stayed at two
        // threads would never finish. It is shared because tasks still blocked after a failed
        // assertion outlive this scope.
        const auto allBegun = std::make_shared<std::latch>(12);
        for (int task = 0; task < 12; ++task) {
            program.background([&, allBegun, declared] {
                const Task block = [&] { allBegun->arrive_and_wait(); };
                declared ? engine.blocking(block) : block();
                done.signal();
            });
        }
        ASSERT_TRUE(signalled(12)) << declared;
    }
}

TEST_F(Threads, GrowAlsoWhileADescriptorKeepsThemBusy) {
    // The counter starts at 1 and nobody reads it, so the descriptor stays readable, and the
    // handler's true keeps the watch armed. The pool is therefore never idle while it has to grow.
    const auto chatter = engine.watch(Descriptor(eventfd(1, EFD_CLOEXEC)), Watch::Event::readable, [] { return true; });
    chatter->arm();
    const auto allBegun = std::make_shared<std::latch>(12);
    for (int task = 0; task < 12; ++task) {
        program.background([&, allBegun] {
            allBegun->arrive_and_wait();
            done.signal();
        });
    }
    ASSERT_TRUE(signalled(12));
}

TEST_F(Threads, FireTimersInOrderAndNotEarly) {
    std::string order;
    const Instant begun = engine.now();
    // Setting the timers within one task of the queue keeps them from firing in between. The 1 ms
    // timer is thus cancelled in time even if this task takes longer than that.
    program.mainQueue->sync([&] {
        program.mainQueue->after(1h, [&] { order += 'x'; });
        program.mainQueue->after(10ms, [&] { order += '1'; });
        program.mainQueue->after(30ms, [&] {
            order += '2';
            done.signal();
        });
        program.mainQueue->cancel(program.mainQueue->after(1ms, [&] { order += 'y'; }));
    });
    ASSERT_TRUE(signalled(1));
    EXPECT_EQ(order, "12");
    // `begun` was taken before the timer was set, so less than 30 ms would mean that it fired
    // early.
    EXPECT_GE(engine.now() - begun, 30ms);
}

TEST_F(Threads, KeepTheOrderOfTimersThatFallDueTogether) {
    constexpr int count = 20'000;
    const auto queue = program.makeQueue("timed");
    std::vector<int> order;
    for (int number = 0; number < count; ++number) {
        // Each is set no earlier than the one before, so the order of setting is also the order of
        // due times, with many of them close together or equal.
        queue->after(0s, [&, number] {
            order.push_back(number);
            // Only the last arrival signals, so a lost timer shows as a timeout.
            if (order.size() == count) done.signal();
        });
    }
    ASSERT_TRUE(signalled(1));
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

TEST(ThreadEngine, EndsAmidWorkAndLeavesNoThreadBehind) {
    struct Counted {
        explicit Counted(std::atomic<int>& threads) : threads(threads) { ++threads; }
        ~Counted() { --threads; }
        std::atomic<int>& threads;
    };
    static std::atomic<int> threads = 0;
    // A thread counts itself at its first call, and its thread_local object takes that back when
    // the thread ends. Zero after the engine's destruction therefore means that no counted thread
    // is left.
    const Task countThread = [] { thread_local const Counted counted(threads); };
    for (int round = 0; round < 200; ++round) {
        {
            ThreadEngine engine(2);
            Device device(engine, {});
            Program program(device, "test");
            for (int task = 0; task < 8; ++task) {
                program.background([&] {
                    countThread();
                    Program::current().mainQueue->after(10us, countThread);
                    // The tasks' short waits and timers overlap the 50 µs wait below, so the
                    // engine's end meets them at varying stages; hence the 200 rounds.
                    Semaphore().wait(10us);
                });
            }
            program.mainQueue->sync([] { Semaphore().wait(50us); });
        }
        ASSERT_EQ(threads, 0) << round;
    }
}

TEST_F(Threads, WatchesSleepUntilArmedAndTakePlainFilesToo) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const Descriptor writer(ends[1]);
    // The byte is never read and the writer stays open, so the read end is readable throughout. A
    // watch that fires while unarmed would show at once.
    ASSERT_TRUE(writeAll(writer.get(), asBytes("x")));
    for (int descriptor : {ends[0], open("/dev/null", O_RDONLY)}) {
        const auto watch = engine.watch(Descriptor(descriptor), Watch::Event::readable, [done = done] {
            done.signal();
            return false;
        });
        // The handler returns false, so the watch sleeps again after firing; the second round
        // shows that it can be armed anew.
        for (int round = 0; round < 2; ++round) {
            EXPECT_FALSE(done.wait(10ms));
            watch->arm();
            EXPECT_TRUE(signalled(1));
        }
    }
}

TEST_F(Threads, AHandlerThatWaitsKeepsNoQueueWaiting) {
    const Semaphore ran(engine);
    const auto watch = engine.watch(Descriptor(eventfd(1, EFD_CLOEXEC)), Watch::Event::readable, [&] {
        // The handler makes a queue ready and then waits for that queue's task, so another thread
        // must take the queue up before the handler returns.
        program.mainQueue->async([&] { ran.signal(); });
        EXPECT_TRUE(ran.wait(60s));
        done.signal();
        return false;
    });
    for (int round = 0; round < 10; ++round) {  // at first a new thread may look by chance
        watch->arm();
        ASSERT_TRUE(signalled(1));
    }
}

// Takes the threads from a process of its own, until an alarm gives them back.
void workWithoutThreads() {
    constexpr uid_t userWithoutProcesses = 54321;  // root has no limit
    if (geteuid() == 0 && setresuid(userWithoutProcesses, userWithoutProcesses, userWithoutProcesses) != 0) _exit(2);
    // Static, since the signal handler below is a lambda without captures.
    static rlimit usual;
    getrlimit(RLIMIT_NPROC, &usual);
    // Only the soft limit drops to 0. The hard limit stays, so the signal handler may raise the
    // soft one again without privileges.
    const rlimit none{0, usual.rlim_max};
    setrlimit(RLIMIT_NPROC, &none);
    std::signal(SIGALRM, [](int) { setrlimit(RLIMIT_NPROC, &usual); });

    ThreadEngine engine{2};
    Device device{engine, {}};
    Program program{device, "test"};
    program.mainQueue->async([&] {
        const Semaphore done;
        // This task occupies the one lent thread, so the background task waits until the pool gets
        // another.
        program.background([=] { done.signal(); });
        const auto shortWait = [&] {
            const Instant begun = engine.now();
            Semaphore().wait(1ms);
            return engine.now() - begun;
        };
        // The shortest of 11 tries counts, so a single delay by a busy machine does no harm. A 1
        // ms wait must end in time even when no second thread can be had.
        Duration shortest = shortWait();
        for (int more = 0; more < 10; ++more) shortest = std::min(shortest, shortWait());
        if (shortest > 50ms) _exit(3);
        // One shot after 50,000 µs, that is 50 ms; the zero interval keeps it from repeating.
        const itimerval soon{{}, {0, 50'000}};
        setitimer(ITIMER_REAL, &soon, nullptr);
        _exit(done.wait(60s) ? 0 : 1);
    });
    engine.lendThread();
}

TEST(ThreadsDeathTest, APostSurvivesThatTheSystemGivesNoThread) {
    // This style runs the test binary anew for the child, so no thread of the parent's tests is
    // carried along.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(workWithoutThreads(), testing::ExitedWithCode(0), "");
}

#ifdef HIDES_MUTEXES
TEST(ThreadsDeathTest, TheSanitizerSeesARaceBetweenQueuesThatAreNotBusyTogether) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto race = [] {
        ThreadEngine engine{2};
        Device device{engine, {}};
        Program program{device, "test"};
        struct Round {
            int shared = 0;
            std::latch bothDone{2};  // keeps the first thread from running both
        } rounds[20];                // the sanitizer may miss one
        for (Round& round : rounds) {
            const Task task = [&] {
                ++round.shared;
                round.bothDone.arrive_and_wait();
            };
            // The two increments lie about 10 ms apart and seldom overlap. The race can be
            // reported only if the engine's own locking does not look to the sanitizer like an
            // order between the two queues.
            program.makeQueue("late")->after(10ms, task);
            program.makeQueue("early")->async(task);
            round.bothDone.wait();
        }
        _exit(0);
    };
    // Any exit status will do; what counts is the sanitizer's message in the error output.
    EXPECT_EXIT(
        race(), [](int) { return true; }, "data race");
}
#endif

}  // namespace
