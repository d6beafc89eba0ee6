/*
 * Runs connections on real threads, so events may interleave in a different order each time. The
 * tests therefore check totals, one ending per call and the order within a connection, not an
 * exact trace. Work goes to background queues or handlers, which signal semaphores; the test
 * thread waits for a known number of signals before it looks at results, and a missing one fails
 * after `patience` instead of hanging.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/kondu/testing/Counter.h"
#include "platform/kondu/testing/FakeLauncher.h"
#include "platform/queues/ThreadEngine.h"

using namespace kondu;

namespace {

constexpr Duration patience = 60s;

struct ConnectionsOnThreads : testing::Test {
    // Runs the task that often on each of four queues at once.
    void inParallel(int rounds, const Task& task) {
        const Semaphore done(engine);
        for (int i = 0; i < 4; ++i)
            client.program->background([&, done] {
                for (int round = 0; round < rounds; ++round) task();
                done.signal();
            });
        // The tasks use the caller's locals by reference, so this waits for four signals before
        // those may go.
        for (int i = 0; i < 4; ++i) ASSERT_TRUE(done.wait(patience));
    }

    ThreadEngine engine{4};
    FakeLauncher launcher{engine};
    FakeLauncher::Process service = launcher.start("service"), client = launcher.start("client");
};

TEST_F(ConnectionsOnThreads, WaitingAndQueuedCallsAndTravellingObjectsMix) {
    service.serve("counter",
                  [](Connection& connection) { connection.exportObject<Counter>(std::make_shared<LocalCounter>()); });
    const auto connection = client.connect("counter");
    const auto remote = connection->remote<Counter>();
    const auto mine = std::make_shared<LocalCounter>();
    const Semaphore answered(engine);

    inParallel(200, [&] {
        remote->add(1);
        remote->swap(mine, {});
        remote->swap(nullptr, [&, answered](const std::shared_ptr<Counter>& held, const Error& error) {
            // Another queue may swap between the two calls, so either null or `mine` comes back.
            // An object that returns to its own program is the same pointer again, not a proxy.
            EXPECT_TRUE(!error && (!held || held == mine));
            answered.signal();
        });
        EXPECT_EQ(connection->callAndWait({"total"}, patience).error, Error{});
    });
    for (int i = 0; i < 800; ++i) ASSERT_TRUE(answered.wait(patience));
    // 800 is 4 queues times 200 rounds of add(1).
    EXPECT_EQ(client.run([&] { return connection->callAndWait({"total"}, patience).results; }), (Array{800, Value()}));
}

TEST_F(ConnectionsOnThreads, EveryCallEndsOnceWhileTheServiceKeepsHangingUp) {
    service.serve("moody", [](Connection& connection) {
        // `served` starts at 0 for each accepted connection, so each one hangs up after ten
        // messages.
        connection.message = [served = 0](const Message& message) mutable {
            message.reply({});
            if (++served == 10) Connection::current()->invalidate();
        };
    });
    const auto connection = client.connect("moody");
    const Semaphore ended(engine);
    std::atomic<int> answered = 0;
    inParallel(100, [&] {
        connection->send({}, [ended](const Result<Dictionary>&) { ended.signal(); });
        const auto reply = connection->sendAndWait({}, patience);
        EXPECT_TRUE(reply || isFailure(reply.error(), Failure::interrupted)) << reply.error().description();
        if (reply) ++answered;
    });
    for (int i = 0; i < 400; ++i) ASSERT_TRUE(ended.wait(patience));
    // One connection answers ten messages at most, so more than ten shows that the client
    // connected again.
    EXPECT_GT(answered, 10);
}

TEST_F(ConnectionsOnThreads, EitherProgramMayEndAmidCalls) {
    for (int round = 0; round < 20; ++round) {
        FakeLauncher::Process server = launcher.start("server"), caller = launcher.start("caller");
        const std::string name = "counter " + std::to_string(round);
        server.serve(name, [](Connection& peer) { peer.exportObject<Counter>(std::make_shared<LocalCounter>()); });
        const Semaphore underWay(engine);
        for (int i = 0; i < 4; ++i) {
            caller.program->background([underWay, connection = caller.connect(name)] {
                const auto remote = connection->remote<Counter>();
                while (!Program::current().ended()) {
                    remote->swap(std::make_shared<LocalCounter>(), [](const auto&, const Error&) {});
                    // The end of either program has to break the wait; failing is fine here,
                    // waiting out the limit is not.
                    EXPECT_FALSE(isFailure(connection->callAndWait({"total"}, patience).error, Failure::timedOut));
                    underWay.signal();
                }
            });
        }
        for (int i = 0; i < 20; ++i) ASSERT_TRUE(underWay.wait(patience));
        // Odd rounds end the server first, even rounds the caller while the server still runs.
        if (round % 2) server.program.reset();
        caller.program.reset();
    }
}

TEST_F(ConnectionsOnThreads, AClientMaySendMuchAndLeaveAtOnceWithUnreadMessages) {
    const Semaphore invalid(engine);
    std::vector<int> numbers;
    service.serve("sink", [&](Connection& connection) {
        connection.message = [&](const Message& message) {
            numbers.push_back(message.body.get("number", -1));
            Connection::current()->send({{"unread", true}});
        };
        // Comes after the last message, so the test thread may then read `numbers` without a lock.
        connection.invalidated = [invalid] { invalid.signal(); };
    });
    client.run([&] {
        // The test's reference goes when this scope ends, with 5 MB sent and messages from the
        // service unread; the hundred must still arrive.
        const auto connection = client.connect("sink");
        for (int i = 0; i < 100; ++i) EXPECT_FALSE(connection->send({{"number", i}, {"ballast", Bytes(50'000)}}));
    });
    ASSERT_TRUE(invalid.wait(patience));
    ASSERT_EQ(numbers.size(), 100u);
    EXPECT_TRUE(std::ranges::is_sorted(numbers));
}

}  // namespace
