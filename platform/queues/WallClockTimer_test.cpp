/*
 * Checks the timer first on the virtual engine, where hours pass without waiting and the clock is
 * moved by hand, then on threads with real time.
 */
#include "platform/queues/WallClockTimer.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/queues/VirtualEngine.h"

namespace {

TEST(WallClockTimers, FireAtTheirDateWhateverIsDoneToTheClock) {
    const struct {
        const char* name;
        double clockMovedBy;
        // The date is 100 s ahead: with the clock set back by 50 s it takes 150 s to come, and set
        // forward by 500 s it has already passed.
        Duration firesAfter;
    } cases[] = {{"untouched", 0, 100s}, {"set back", -50, 150s}, {"set forward", 30, 70s}, {"set past it", 500, 0s}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        VirtualEngine engine;
        Device device{engine, {}};
        Program program{device, "test"};
        std::vector<Duration> fired;
        const Instant start = engine.now();
        WallClockTimer timer(program.mainQueue, [&] { fired.push_back(engine.now() - start); });
        // Replaced by the next line; if it still fired, there would be two entries.
        timer.arm(engine.wallTime().plusSeconds(5));
        timer.arm(engine.wallTime().plusSeconds(100));
        engine.setWallTime(engine.wallTime().plusSeconds(each.clockMovedBy));
        engine.advance(1h);
        ASSERT_EQ(fired.size(), 1u);
        EXPECT_NEAR(toSeconds(fired[0]), toSeconds(each.firesAfter), 0.001);

        // Due at once, yet nothing runs before advance(), so cancel() comes in time.
        timer.arm(engine.wallTime());
        timer.cancel();
        engine.advance(1h);
        EXPECT_EQ(fired.size(), 1u);
    }
}

TEST(WallClockTimers, WaitOnTheRealClock) {
    ThreadEngine engine;
    Device device{engine, {}};
    Program program{device, "test"};
    Semaphore fired(engine);
    WallClockTimer timer(program.mainQueue, [&] { fired.signal(); });
    for (const Date date : {engine.wallTime().plusSeconds(0.05), Date{-5}}) {
        program.mainQueue->sync([&] { timer.arm(date); });
        ASSERT_TRUE(fired.wait(30s));
        EXPECT_GE(engine.wallTime(), date);
    }
    // Gets its turn after the handler that signalled, which therefore no longer uses the locals.
    program.mainQueue->sync([] {});
}

}  // namespace
