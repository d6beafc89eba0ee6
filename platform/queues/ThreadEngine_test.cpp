#include "platform/queues/ThreadEngine.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <latch>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"

namespace {

struct Threads : testing::Test {
    bool signalled(int times) {
        while (times--)
            if (!done.wait(60s)) return false;
        return true;
    }

    ThreadEngine engine{2};
    Device device{engine, {}};
    Semaphore done{engine};
    Program program{device, "test"};
};

TEST_F(Threads, KeepQueuesSerialUnderLoad) {
    const auto target = program.makeQueue("target");
    int count = 0;
    for (int poster = 0; poster < 8; ++poster) {
        program.background([&, own = program.makeQueue("own", target)] {
            for (int task = 0; task < 2000; ++task) own->async([&] { ++count; });
            for (int task = 0; task < 100; ++task) target->sync([&] { ++count; });
            own->async([&] { done.signal(); });
        });
    }
    ASSERT_TRUE(signalled(8));
    EXPECT_EQ(count, 8 * 2100);
}

TEST_F(Threads, GrowWhenTasksBlockWithOrWithoutSayingSo) {
    for (const bool declared : {true, false}) {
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

TEST_F(Threads, FireTimersInOrderAndNotEarly) {
    std::string order;
    const Instant begun = engine.now();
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
    EXPECT_GE(engine.now() - begun, 30ms);
}

TEST_F(Threads, WatchesSleepUntilArmedAndTakePlainFilesToo) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const Descriptor writer(ends[1]);
    ASSERT_TRUE(writeAll(writer.get(), asBytes("x")));
    for (int descriptor : {ends[0], open("/dev/null", O_RDONLY)}) {
        const auto watch = engine.watch(Descriptor(descriptor), Watch::Event::readable, [done = done] {
            done.signal();
            return false;
        });
        for (int round = 0; round < 2; ++round) {
            EXPECT_FALSE(done.wait(10ms));
            watch->arm();
            EXPECT_TRUE(signalled(1));
        }
    }
}

}  // namespace
