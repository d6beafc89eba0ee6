/*
 * Drives queues, semaphores and a timer on a VirtualEngine, whose time the tests move with
 * advance(). Tasks leave marks in a string, whose content then shows which of them have run and in
 * what sequence.
 */
#include "platform/queues/Queue.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Timer.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct Queues : testing::Test {
    Task note(char mark) {
        return [this, mark] { order += mark; };
    }

    VirtualEngine engine;
    Device device{engine, {}};
    Program program{device, "test"};
    std::shared_ptr<Queue> a = program.makeQueue("a"), b = program.makeQueue("b");
    std::string order;
};

TEST_F(Queues, RunInOrderOfTimeAndNeverInline) {
    a->after(2s, note('4'));
    a->after(1s, note('2'));
    a->after(1s, note('3'));
    a->cancel(a->after(1s, note('x')));
    a->async(note('1'));
    EXPECT_EQ(order, "");
    // One millisecond short of the task at 2 s. The cancelled one would have left an x.
    engine.advance(1999ms);
    EXPECT_EQ(order, "123");
    const Date before = engine.wallTime();
    EXPECT_TRUE(engine.advanceUntil([&] { return order == "1234"; }, 1h));
    EXPECT_NEAR(engine.wallTime().secondsSince(before), 0.001, 1e-5);
}

TEST_F(Queues, SuspensionsAreCountedAndHoldWhatTargetsTheQueue) {
    const auto inner = program.makeQueue("inner", a);
    a->suspend();
    a->suspend();
    // A turn of inner runs as a task on a, so both are on the chain of frames, and suspending a
    // holds inner back. The first resume() still leaves one suspension.
    inner->async([&] { order += a->isCurrent() && Queue::current() == inner.get() ? "1" : "?"; });
    a->resume();
    engine.runUntilIdle();
    EXPECT_EQ(order, "");
    a->resume();
    engine.runUntilIdle();
    EXPECT_EQ(order, "1");
}

TEST_F(Queues, WaitsOverlapAndEndInAnyOrder) {
    const Semaphore first(engine), second(engine), never(engine);
    a->async([&] {
        order += first.wait() ? "a" : "?";
        second.signal();
    });
    b->async([&] {
        order += second.wait() ? "b" : "?";
        order += never.wait(5s) ? "?" : "t";
    });
    program.mainQueue->after(1s, [&] { first.signal(); });
    // The signal at 1 s frees a, which frees b. Then b waits 5 s more and gives up at 6 s, hence
    // the steps of 5999 ms and 1 ms.
    engine.advance(5999ms);
    EXPECT_EQ(order, "ab");
    engine.advance(1ms);
    EXPECT_EQ(order, "abt");
}

TEST_F(Queues, SyncWaitsBehindEarlierTasksAndKeepsTheCallerCurrent) {
    a->sync([&] {
        b->async(note('1'));
        EXPECT_TRUE(b->syncValue([&] { return order == "1" && a->isCurrent(); }));
    });
}

TEST_F(Queues, DeadlocksAbortWithTheQueuesName) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const Task circle = [&] {
        // Gives b something to do, so that sync() posts to b and the check has to reach a through
        // the waiter.
        b->async([] {});
        b->sync([&] { a->sync([] {}); });
    };
    EXPECT_DEATH(a->sync(circle), "deadlock: sync onto \"a\"");
    EXPECT_DEATH(b->sync([] { Semaphore().wait(); }), "deadlock.*\"b\"");
}

TEST_F(Queues, AMovedTimerDoesNotFireForItsOldTimeThoughThatWasDue) {
    std::unique_ptr<Timer> timer;
    timer = std::make_unique<Timer>(a, [&] {
        timer.reset();
        order += 'f';
    });
    a->after(1s, [&] { timer->arm(1s); });
    // Due at 1 s like the task above, which then moves the timer on to 2 s.
    a->sync([&] { timer->arm(1s); });
    engine.advance(1s);
    EXPECT_EQ(order, "");
    engine.advance(1s);
    EXPECT_EQ(order, "f");
}

TEST(VirtualEngine, TheSeedDecidesTheOrderOfQueues) {
    const auto orderFor = [](std::uint64_t seed) {
        VirtualEngine engine(seed);
        Device device(engine, {});
        Program program(device, "test");
        std::string order;
        for (char mark : {'a', 'b', 'c', 'd'}) program.background([&order, mark] { order += mark; });
        engine.runUntilIdle();
        return order;
    };
    std::set<std::string> orders;
    for (std::uint64_t seed = 1; seed < 10; ++seed) {
        EXPECT_EQ(orderFor(seed), orderFor(seed));
        orders.insert(orderFor(seed));
    }
    // Four marks allow 24 orders, and nine seeds have to give at least four of them.
    EXPECT_GT(orders.size(), 3u);
}

}  // namespace
