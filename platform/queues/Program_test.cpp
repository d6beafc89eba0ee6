/*
 * Tests how programs build shared objects, exit and are torn down. Tasks, flushes and the exit
 * handler append to the string `order`, which the tests compare with the expected course. Time is
 * virtual, so waits of seconds or an hour cost no real time.
 */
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
    // Declared before the program and so destroyed after it, since the exit handler and tasks
    // write to it.
    std::string order;
    Program program{device, "test", [this](int status) { order += "exit " + std::to_string(status); }};
};

struct Slow {
    // Keeps the construction going long enough for the second queue to ask in the meantime.
    Slow() { Semaphore().wait(1s); }
    // Asking for the object here would abort in the constructor. Each call adds one, so a repeated
    // call would show as 2.
    void published() { foundItself += Program::current().shared<Slow>().get() == this; }
    // The destructor of the program must free shared objects on the main queue.
    ~Slow() { Program::current().mainQueue->assertCurrent(); }
    int foundItself = 0;
};

TEST_F(Programs, HaveOneSharedObjectEachEvenWhenTwoQueuesAskAtOnce) {
    Program other(device, "other");
    std::vector<Slow*> found;
    // The two askers in `program` must get the same object and the one in `other` a different one,
    // hence the counts 2 and 1.
    for (Program* asker : {&program, &program, &other})
        asker->background([&] { found.push_back(Program::current().shared<Slow>().get()); });
    engine.advance(2s);
    EXPECT_EQ(std::ranges::count(found, program.find<Slow>().get()), 2);
    EXPECT_EQ(std::ranges::count(found, other.find<Slow>().get()), 1);
    EXPECT_EQ(program.find<Slow>()->foundItself, 1);
}

TEST_F(Programs, ExitFlushesOnceAndBeginsNoFurtherTask) {
    const auto older = program.atExit(nullptr, [&] { order += "older "; });
    const auto newer = program.atExit(nullptr, [&] { order += "newer "; });
    program.atExit(nullptr, [&] { order += "withdrawn "; }).cancel();
    program.mainQueue->async([&] {
        program.exit(3);
        // Returns without effect, so the handler never reports a 4.
        program.exit(4);
    });
    // Already queued when the program exits, and yet it must not begin.
    program.mainQueue->async([&] { order += " late"; });
    program.mainQueue->after(1s, [&] { order += " later"; });
    engine.advance(2s);
    EXPECT_EQ(order, "newer older exit 3");
}

TEST_F(Programs, ExitFromAnotherQueueRunsEachFlushOnItsOwn) {
    const auto flush = [&](std::shared_ptr<Queue> queue, std::string name) {
        return program.atExit(queue, [&, queue, name] {
            queue->assertCurrent();
            order += name + ' ';
        });
    };
    // Without a queue, this one runs on the background queue that calls exit().
    const auto oldest = program.atExit(nullptr, [&] { order += "oldest "; });
    auto older = flush(program.mainQueue, "older"), withdrawn = flush(program.mainQueue, "withdrawn");
    // Runs before the older flush it withdraws. exit() has that one's number in its list by then,
    // but finds no flush under it.
    const auto newer = program.atExit(program.mainQueue, [&] { withdrawn.cancel(); });
    const auto newest = flush(program.makeQueue("other"), "newest");
    program.background([&] { program.exit(3); });
    engine.runUntilIdle();
    EXPECT_EQ(order, "newest older oldest exit 3");
}

TEST_F(Programs, AStuckQueueHoldsTheirEndUpOnceAndNotForEachOfItsFlushes) {
    const auto older = program.atExit(nullptr, [&] { order += "older "; });
    std::vector<Subscription> stuck;
    // With two seconds for each, these ten would need 20 s. The 4 s below suffice only if they
    // share one limit.
    for (int count = 0; count < 10; ++count)
        stuck.push_back(program.atExit(program.mainQueue, [&] { order += "stuck "; }));
    const auto signals = program.mainQueue->syncValue([&] { return program.shared<Signals>(); });
    const auto handler = signals->handle(SIGINT, program.mainQueue, [&] { order += "handled "; });
    // Blocks the main queue for the whole test, so neither the signal handler nor the stuck
    // flushes get to write anything.
    program.mainQueue->async([] { Semaphore().wait(1h); });
    signals->raise(SIGINT);
    engine.advance(4s);
    // 130 is 128 plus 2, the number of SIGINT.
    EXPECT_EQ(order, "older exit 130");
}

// Lives on a queue of its own, as long as the program.
struct Worker {
    explicit Worker(std::string& order) : order(order) {
        // The task outlasts the start of the program's end and then still needs the main queue.
        // The destructor has to let it finish before it frees this object, which the task writes
        // through.
        queue->async([this] {
            Semaphore().wait(1s);
            Program::current().mainQueue->sync([this] { this->order += "works "; });
        });
    }
    ~Worker() { order += "freed"; }

    std::string& order;
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("worker");
};

TEST_F(Programs, FreeNothingThatAQueueStillWorksWith) {
    auto ending = std::make_unique<Program>(device, "ending");
    // Made inside a task of `ending`, because the constructor finds its program through the
    // running queue.
    ending->mainQueue->sync([&] { ending->publish<Worker>(std::make_shared<Worker>(order)); });
    engine.runUntilIdle();
    ending.reset();
    EXPECT_EQ(order, "works freed");
}

TEST_F(Programs, OnlyAnUnhandledTerminationSignalEndsThem) {
    const auto signals = program.mainQueue->syncValue([&] { return program.shared<Signals>(); });
    auto handler = signals->handle(SIGTERM, program.mainQueue, [&] { order += "handled "; });
    // Leaves no trace in `order`: this signal neither ends the program nor reaches the handler for
    // SIGTERM.
    signals->raise(SIGUSR1);
    signals->raise(SIGTERM);
    engine.runUntilIdle();
    // With its handler gone, the same signal now ends the program with 143, which is 128 plus 15.
    handler.cancel();
    signals->raise(SIGTERM);
    engine.runUntilIdle();
    EXPECT_EQ(order, "handled exit 143");
}

}  // namespace
