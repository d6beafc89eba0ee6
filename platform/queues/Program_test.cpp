#include "platform/queues/Program.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "platform/queues/Device.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Signals.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct Programs : testing::Test {
    VirtualEngine engine;
    Device device{engine, {}};
    std::string order;
    Program program{device, "test", [this](int status) { order += "exit " + std::to_string(status); }};
};

struct Slow {
    Slow() { Semaphore().wait(1s); }
    void published() { foundItself += Program::current().shared<Slow>().get() == this; }
    ~Slow() { Program::current().mainQueue->assertCurrent(); }
    int foundItself = 0;
};

TEST_F(Programs, HaveOneSharedObjectEachEvenWhenTwoQueuesAskAtOnce) {
    Program other(device, "other");
    std::vector<Slow*> found;
    for (Program* asker : {&program, &program, &other})
        asker->background([&] { found.push_back(Program::current().shared<Slow>().get()); });
    engine.advance(2s);
    EXPECT_EQ(std::ranges::count(found, program.find<Slow>().get()), 2);
    EXPECT_EQ(std::ranges::count(found, other.find<Slow>().get()), 1);
    EXPECT_EQ(program.find<Slow>()->foundItself, 1);
}

TEST_F(Programs, ExitFlushesOnceAndBeginsNoFurtherTask) {
    const auto older = program.atExit([&] { order += "older "; });
    const auto newer = program.atExit([&] { order += "newer "; });
    program.atExit([&] { order += "withdrawn "; }).cancel();
    program.mainQueue->async([&] {
        program.exit(3);
        program.exit(4);
    });
    program.mainQueue->async([&] { order += " late"; });
    program.mainQueue->after(1s, [&] { order += " later"; });
    engine.advance(2s);
    EXPECT_EQ(order, "newer older exit 3");
}

TEST_F(Programs, OnlyAnUnhandledTerminationSignalEndsThem) {
    const auto signals = program.mainQueue->syncValue([&] { return program.shared<Signals>(); });
    auto handler = signals->handle(SIGTERM, program.mainQueue, [&] { order += "handled "; });
    signals->raise(SIGUSR1);
    signals->raise(SIGTERM);
    engine.runUntilIdle();
    handler.cancel();
    signals->raise(SIGTERM);
    engine.runUntilIdle();
    EXPECT_EQ(order, "handled exit 143");
}

}  // namespace
