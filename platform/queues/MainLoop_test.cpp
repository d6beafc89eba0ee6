#include "platform/queues/MainLoop.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"

namespace {

struct MainLoops : testing::Test {
    bool due() {
        pollfd polled{loop.descriptor(), POLLIN, 0};
        return poll(&polled, 1, 0) == 1;
    }

    ThreadEngine pool;
    MainLoop loop{pool};
    Device device{pool, {}};
    Program program{device, "test", {}, &loop};
};

TEST_F(MainLoops, GiveTheHostItsThreadBack) {
    int count = 0;
    EXPECT_FALSE(due());
    for (int task = 0; task < 100; ++task) program.mainQueue->async([&] { ++count; });
    loop.runDue();
    EXPECT_EQ(count, 64);
    EXPECT_TRUE(due());
    loop.runDue();
    EXPECT_EQ(count, 100);
    EXPECT_FALSE(due());
}

TEST_F(MainLoops, NestAndTakeHopsOnTheirOwnThread) {
    std::thread::id ranOn;
    bool left = false;
    program.mainQueue->after(1ms, [&] {
        program.background([&] { program.mainQueue->sync([&] { ranOn = std::this_thread::get_id(); }); });
        left = loop.runUntil([&] { return ranOn != std::thread::id(); }, 60s);
    });
    EXPECT_TRUE(loop.runUntil([&] { return left; }, 60s));
    EXPECT_EQ(ranOn, std::this_thread::get_id());
    EXPECT_FALSE(loop.runUntil([] { return false; }, 1ms));
}

TEST_F(MainLoops, GoOnAfterATaskHasThrown) {
    bool ran = false;
    program.mainQueue->async([] { throw 1; });
    program.mainQueue->async([&] { ran = true; });
    EXPECT_THROW(loop.runDue(), int);
    loop.runDue();
    EXPECT_TRUE(ran);
}

}  // namespace
