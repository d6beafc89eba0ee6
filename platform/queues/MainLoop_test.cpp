/*
 * Plays the host of a main queue on the test's own thread, while a pool of threads runs the other
 * queues. The tests cover the limit of tasks per visit, hops between the pool and the host's
 * thread, and exceptions that pass through sync.
 */
#include "platform/queues/MainLoop.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

#include "platform/queues/Catching.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"

namespace {

struct MainLoops : testing::Test {
    bool due() {
        // A timeout of zero asks without waiting.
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
    // The 100 tasks take two visits: 64 run in the first and the other 36 in the second.
    for (int task = 0; task < 100; ++task) program.mainQueue->async([&] { ++count; });
    loop.runDue();
    EXPECT_EQ(count, 64);
    EXPECT_TRUE(due());
    loop.runDue();
    EXPECT_EQ(count, 100);
    EXPECT_FALSE(due());
}

TEST_F(MainLoops, TakeHopsOnTheirOwnThread) {
    std::thread::id ranOn;
    program.mainQueue->after(1ms, [&] {
        // The background queue runs on the pool, and its sync waits until this thread calls
        // runDue() again.
        program.background([&] { program.mainQueue->sync([&] { ranOn = std::this_thread::get_id(); }); });
    });
    // Each poll waits a minute at most, so a lost wake-up fails the test instead of hanging it.
    pollfd polled{loop.descriptor(), POLLIN, 0};
    while (ranOn == std::thread::id() && poll(&polled, 1, 60'000) == 1) loop.runDue();
    EXPECT_EQ(ranOn, std::this_thread::get_id());
}

TEST_F(MainLoops, GoOnAfterWhatACallHasThrownWasCaught) {
    const auto idle = program.makeQueue("idle"), behind = program.makeQueue("behind", program.makeQueue("target"));
    std::vector<std::string> seen;
    // Each queue is used twice, so that one left unusable by the first exception would show at the
    // second.
    for (const auto& queue : {idle, behind, idle, behind})
        program.mainQueue->async([&, queue] {
            seen.push_back(
                catching([&] { queue->sync([&] { throw std::runtime_error(queue->label); }); }).error().text);
        });
    loop.runDue();
    EXPECT_EQ(seen, (std::vector<std::string>{"idle", "behind", "idle", "behind"}));
}

}  // namespace
