/*
 * Tests typed calls between two fake processes, and the coding of structs. ObjectCalls lets a
 * service export a LocalCounter and gives the client a proxy for it. Calls and answers move when
 * the engine runs, so a test usually sends, runs it until idle, and then looks at the counter or
 * at what the replies have stored. A test that sets incoming gets the raw calls in place of the
 * object.
 */
#include "platform/kondu/Proxy.h"

#include <gtest/gtest.h>

#include "platform/kondu/testing/Counter.h"
#include "platform/kondu/testing/FakeLauncher.h"
#include "platform/queues/VirtualEngine.h"

using namespace kondu;

namespace {

struct ObjectCalls : testing::Test {
    ObjectCalls() {
        service.serve("counter", [this](Connection& connection) {
            connection.exportObject<Counter>(counter);
            // Copied when the connection is accepted, so a test sets it before it runs the engine.
            connection.incoming = incoming;
        });
    }

    std::shared_ptr<Counter> swapAndSettle(std::shared_ptr<Counter> other) {
        std::shared_ptr<Counter> answered;
        remote->swap(std::move(other), [&](std::shared_ptr<Counter> held, Error error) {
            EXPECT_EQ(error, Error{});
            answered = std::move(held);
        });
        engine.runUntilIdle();
        return answered;
    }

    VirtualEngine engine;
    FakeLauncher launcher{engine};
    FakeLauncher::Process service = launcher.start("service"), client = launcher.start("client");
    std::shared_ptr<LocalCounter> counter = std::make_shared<LocalCounter>();
    std::function<void(std::shared_ptr<Target>, Call)> incoming;
    std::shared_ptr<Connection> connection = client.connect("counter");
    std::shared_ptr<Counter> remote = connection->remote<Counter>();
};

TEST_F(ObjectCalls, RunInOrderAndKnowTheirCaller) {
    std::vector<int> totals;
    // The totals 2 and 2 + 3 = 5 come out only if the calls run in the order of sending.
    for (int amount : {2, 3}) {
        remote->add(amount);
        remote->total([&](int total, Error) {
            client.queue->assertCurrent();
            totals.push_back(total);
        });
    }
    engine.runUntilIdle();
    EXPECT_EQ(totals, (std::vector{2, 5}));
    EXPECT_EQ(counter->lastCaller, "client");

    client.run([&] { connection->synchronousRemote<Counter>(1s)->total([&](int total, Error) { totals = {total}; }); });
    EXPECT_EQ(totals, std::vector{5});
}

TEST_F(ObjectCalls, WhatDoesNotFitFailsBeforeTheObjectIsCalled) {
    // Hides the value two levels inside the only argument, to show that the check of classes
    // reaches nested values.
    const auto holding = [](Value value) { return Array{Dictionary{{"deep", Array{std::move(value)}}}}; };
    const struct {
        const char* name;
        Call call;
        bool fits;
    } cases[] = {
        {"default name", {"total", {}}, true},
        {"unknown method", {"add", {1}}, false},
        {"wrong type", {"add:", {"1"}}, false},
        {"out of range", {"add:", {std::int64_t{1} << 40}}, false},
        {"too few", {"add:", {}}, false},
        {"too many", {"add:", {1, 1}}, false},
        {"no object", {"swap", {7}}, false},
        {"allowed class", {"note", holding(archive(Peer{}))}, true},
        {"an error", {"note", holding(archive(posixError(posix::busy)))}, true},
        {"other class", {"note", holding(Archived{"Other", {}})}, false},
    };
    // The name "add" is unknown because that method travels as "add:", and 1 << 40 is a number,
    // but too large for the parameter.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Error error = connection->callAndWait(c.call, 1s).error;
        EXPECT_TRUE(c.fits ? !error : isFailure(error, Failure::badCall)) << error.description();
    }
    EXPECT_EQ(counter->sum, 0);
}

TEST_F(ObjectCalls, AnObjectArrivesAsOneProxyComesBackAsItselfAndIsReleased) {
    auto mine = std::make_shared<LocalCounter>();
    const std::weak_ptr<LocalCounter> watched = mine;
    swapAndSettle(mine);
    const Counter* proxy = counter->held.get();
    ASSERT_NE(proxy, mine.get());
    counter->held->add(4);
    // The proxy that comes back turns into the client's own object again, and the second sending
    // arrives as the proxy that already stands for it.
    EXPECT_EQ(swapAndSettle(mine), mine);
    EXPECT_EQ(counter->held.get(), proxy);
    EXPECT_EQ(mine->sum, 4);

    mine.reset();
    // The client's session still keeps the object for the peer; only the release that the proxy
    // sends lets it go.
    EXPECT_FALSE(watched.expired());
    counter->held.reset();
    engine.runUntilIdle();
    EXPECT_TRUE(watched.expired());
}

TEST_F(ObjectCalls, AReleaseThatCrossesANewSendingFreesNothing) {
    const auto mine = std::make_shared<LocalCounter>();
    swapAndSettle(mine);
    counter->held.reset();
    // No engine run lies between the reset and this sending, so the release, which counts one
    // arrival, is still under way when the object is sent for the second time.
    swapAndSettle(mine);
    counter->held->add(1);
    engine.runUntilIdle();
    EXPECT_EQ(mine->sum, 1);
}

TEST_F(ObjectCalls, AReturnedProxyWorksUntilItsConnectionEnds) {
    const auto made = std::make_shared<LocalCounter>();
    counter->held = made;
    const auto returned = swapAndSettle(nullptr);
    returned->add(6);
    engine.runUntilIdle();
    EXPECT_EQ(made->sum, 6);

    connection->invalidate();
    Error error;
    returned->total([&](int, Error got) { error = got; });
    engine.runUntilIdle();
    EXPECT_TRUE(isFailure(error, Failure::invalid));
    // Only the test's own pointer is left: swap() took the counter's, and the end of the
    // connection dropped the exported one.
    EXPECT_EQ(made.use_count(), 1);
}

TEST_F(ObjectCalls, CanBeQueuedReplayedAndDropped) {
    std::vector<Call> waiting;
    incoming = [&](const std::shared_ptr<Target>&, Call call) { waiting.push_back(std::move(call)); };
    std::vector<Error> errors;
    remote->add(1);
    for (int i = 0; i < 2; ++i) remote->total([&](int, Error error) { errors.push_back(error); });
    engine.runUntilIdle();
    ASSERT_EQ(waiting.size(), 3u);
    // Each of the two calls that want an answer holds a transaction until it is answered; add()
    // wants none.
    EXPECT_EQ(service.transactions(), 2);

    const auto second = std::make_shared<LocalCounter>();
    const auto both = makeBroadcast({targetOf<Counter>(counter), targetOf<Counter>(second)});
    both->receive(waiting[0]);
    both->receive(waiting[1]);
    waiting.clear();
    engine.runUntilIdle();
    EXPECT_EQ(counter->sum + second->sum, 2);
    EXPECT_EQ(second->lastCaller, "client");
    // One answer counts although two objects got the call; the call that was never replayed fails
    // when its Call is destroyed.
    EXPECT_EQ(errors, (std::vector{Error{}, makeError(Failure::unanswered)}));
    EXPECT_EQ(service.transactions(), 0);
}

TEST_F(ObjectCalls, AReplyThatDoesNotFitIsAnError) {
    incoming = [](const std::shared_ptr<Target>&, const Call& call) { call.reply({"five", Value()}); };
    Error error;
    remote->total([&](int, Error got) { error = got; });
    engine.runUntilIdle();
    EXPECT_TRUE(isFailure(error, Failure::badReply));
}

TEST_F(ObjectCalls, NoReplyRunsInAProgramThatHasEnded) {
    remote->total([](int, Error) { ADD_FAILURE(); });
    client.program.reset();
    // One reply was open when the program ended and this one comes after it; neither handler may
    // run.
    remote->total([](int, Error) { ADD_FAILURE(); });
    engine.runUntilIdle();
}

enum class Colour { red, green };

struct Parcel {
    Colour colour = Colour::red;
    std::optional<std::string> label;
    std::map<std::string, std::vector<Duration>> waits;
    Error error;

    bool operator==(const Parcel&) const = default;
    static void fields(auto& parcel, auto field) {
        field("colour", parcel.colour);
        field("label", parcel.label);
        field("waits", parcel.waits);
        field("error", parcel.error);
    }
};

TEST(Coder, CarriesStructsAndRefusesAWrongField) {
    for (const Parcel& parcel : {Parcel{}, Parcel{Colour::green, "a", {{"b", {1s, 2ns}}}, posixError(posix::busy)}}) {
        Value value = Coder<Parcel>::encode(parcel), spoilt = value;
        EXPECT_TRUE(Coder<Parcel>::decode(value, nullptr) == parcel);
        (*spoilt.as<Dictionary>())["label"] = 5;
        // A number in place of the optional string refuses the whole struct, not just the field.
        EXPECT_FALSE(Coder<Parcel>::decode(spoilt, nullptr));
    }
}

}  // namespace
