#include "Daemon/status/PushTimer.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct PushTimers : testing::Test {
    std::vector<Duration> fired;
    VirtualEngine engine;
    Device device{engine, {}};
    Program program{device, "test"};
    const Instant start = engine.now();
    const Task note = [this] { fired.push_back(engine.now() - start); };
};

TEST_F(PushTimers, FireOnceForEachSettingFromResumeUntilCancel) {
    const auto timer = push_timer_create(FireNow::yes, program.mainQueue, note);
    engine.advance(5s);
    timer->resume();
    engine.advance(5s);
    timer->resume();
    push_timer_set_fire_time(timer, start + 12s);
    push_timer_set_fire_time(timer, start + 20s);
    engine.advance(20s);
    timer->cancel();
    push_timer_set_fire_time(timer, start + 40s);
    engine.advance(1h);
    EXPECT_EQ(fired, (std::vector<Duration>{5s, 20s}));
}

TEST_F(PushTimers, ASettingThatWasDueDoesNotFireOnceItIsMovedOrDropped) {
    const auto moved = push_timer_create(FireNow::yes, program.mainQueue, note);
    auto dropped = push_timer_create(FireNow::yes, program.mainQueue, note);
    program.mainQueue->suspend();
    moved->resume();
    dropped->resume();
    engine.advance(1s);
    moved->setFireTime(start + 7s);
    dropped.reset();
    program.mainQueue->resume();
    engine.advance(1h);
    EXPECT_EQ(fired, std::vector<Duration>{7s});
}

TEST_F(PushTimers, APushableOneKeepsItsLatestTimeAndMayBeDroppedByItsHandler) {
    std::optional<PushableTimer> timer;
    timer.emplace(start + 10s, start + 30s, program.mainQueue, [&] {
        timer.reset();
        note();
    });
    timer->resume();
    timer->reschedule(start + 100s);
    engine.advance(1h);
    EXPECT_EQ(fired, std::vector<Duration>{30s});
}

}  // namespace
