/*
 * Checks connections between two fake programs in virtual time, so limits of a day cost nothing
 * and elapsed time can be compared exactly. Handlers append words to atService and atClient, and a
 * comparison of those lists checks both what happened and in which order. The service does not
 * answer by itself: it keeps messages that want a reply in `unanswered` until a test replies or
 * drops them. Nothing is delivered inside a send, so the engine has to run before the lists are
 * compared.
 */
#include "platform/kondu/Connection.h"

#include <gtest/gtest.h>

#include "platform/kondu/Frame.h"
#include "platform/kondu/Limits.h"
#include "platform/kondu/testing/FakeLauncher.h"
#include "platform/queues/VirtualEngine.h"

using namespace kondu;

namespace {

using Events = std::vector<std::string>;

Dictionary word(std::string text) { return {{"word", std::move(text)}}; }
Dictionary ballast(std::size_t size) { return {{"word", "ballast"}, {"ballast", Bytes(size)}}; }

void record(Connection& connection, Events& events) {
    connection.message = [&events](const Message& message) { events.push_back(message.body.get("word", "")); };
    connection.interrupted = [&events] { events.push_back("interrupted"); };
    connection.invalidated = [&events] { events.push_back("invalid"); };
    connection.terminationImminent = [&events] { events.push_back("termination"); };
    connection.failed = [&events](const Error& error) { events.push_back(error.text); };
}

struct Connections : testing::Test {
    Connections() {
        // `connection` exists by now, but it connects only at its first send, so serving this late
        // is early enough.
        serve();
        record(*connection, atClient);
    }

    void serve() {
        service.serve("service", [this](Connection& accepted) {
            record(accepted, atService);
            // Replaces the handler that record() just set, to keep the messages that can be
            // answered.
            accepted.message = [this](Message message) {
                atService.push_back(message.body.get("word", ""));
                if (message.replier) unanswered.push_back(std::move(message));
            };
            // Weak, so that the fixture does not keep an accepted connection alive; one test
            // expects it to be gone.
            peer = accepted.weak_from_this();
        });
    }

    void ask(std::string text) {
        connection->send(word(std::move(text)), [this](const Result<Dictionary>& reply) {
            atClient.push_back(reply ? reply->get("word", "") : reply.error().text);
        });
        engine.runUntilIdle();
    }

    // Declared first and so destroyed last, after the connections whose handlers write to them.
    Events atService, atClient;
    VirtualEngine engine;
    FakeLauncher launcher{engine};
    FakeLauncher::Process service = launcher.start("service"), client = launcher.start("client");
    std::vector<Message> unanswered;
    std::weak_ptr<Connection> peer;
    std::shared_ptr<Connection> connection = client.connect("service");
};

const std::string interruptedText = makeError(Failure::interrupted).text,
                  invalidText = makeError(Failure::invalid).text;

TEST_F(Connections, RepliesComeLateInAnyOrderOrNeverAndHoldATransactionMeanwhile) {
    for (const char* text : {"a", "b", "c"}) ask(text);
    // Replies have no limit of their own: a day later three messages still hold one transaction
    // each.
    engine.advance(24h);
    EXPECT_EQ(service.transactions(), 3);

    unanswered[1].reply(word("B"));
    peer.lock()->send(word("unasked"));
    unanswered[0].reply(word("A"));
    unanswered[0].reply(word("twice"));
    // Dropping a message without a reply fails it, which gives the fourth event. "twice" is
    // missing below, as a message takes one reply.
    unanswered.clear();
    engine.runUntilIdle();
    EXPECT_EQ(atClient, (Events{"B", "unasked", "A", makeError(Failure::unanswered).text}));
    EXPECT_EQ(service.transactions(), 0);
}

TEST_F(Connections, ALostServiceInterruptsAndTheNextSendConnectsAgain) {
    ask("a");
    peer.lock()->send(word("last words"));
    service.program.reset();
    engine.runUntilIdle();
    // The service's last message still arrives, then the reply to "a" fails, and the interruption
    // comes after both.
    EXPECT_EQ(atClient, (Events{"last words", interruptedText, "interrupted"}));

    service = launcher.start("service");
    serve();
    ask("b");
    EXPECT_EQ(atService, (Events{"a", "b"}));
    EXPECT_TRUE(connection->isValid());
}

TEST_F(Connections, InvalidComesOnceAndLastOnBothSides) {
    ask("a");
    connection->send(ballast(2 << 20));
    connection->barrier([this] { atClient.push_back("barrier"); });
    const auto context = std::make_shared<int>();
    connection->context = context;
    connection->invalidate();
    connection->invalidate();
    engine.runUntilIdle();

    EXPECT_EQ(atClient, (Events{invalidText, "barrier", "invalid"}));
    EXPECT_EQ(atService, (Events{"a", "ballast", "invalid"}));
    EXPECT_TRUE(isFailure(connection->send(word("late")), Failure::invalid));
    // Just the test's own reference is left, so the connection has let go of its context.
    EXPECT_EQ(context.use_count(), 1);
    EXPECT_TRUE(peer.expired());
}

TEST_F(Connections, InvalidAlsoComesWhenNeverResumedOrForAnUnknownName) {
    connection->invalidate();
    engine.runUntilIdle();
    EXPECT_EQ(atClient, Events{"invalid"});

    atClient.clear();
    connection = client.connect("unknown");
    record(*connection, atClient);
    ask("a");
    EXPECT_EQ(atClient, (Events{invalidText, "invalid"}));
}

TEST_F(Connections, TerminationImminentIsTheLaunchersWordToItsOwnProgram) {
    ask("a");
    service.announceTermination();
    engine.runUntilIdle();
    EXPECT_EQ(atService, (Events{"a", "termination"}));
    EXPECT_EQ(atClient, Events{});
}

TEST_F(Connections, AWaitEndsByItsLimitOrWithThePeerAlsoOnTheOwnQueue) {
    client.run([&] {
        const Instant start = engine.now();
        EXPECT_TRUE(isFailure(connection->sendAndWait(word("a"), 2s).error(), Failure::timedOut));
        // The first wait ends at 2 s by its limit; the peer hangs up 1 s later, long before the
        // second limit of 60 s, hence 3 s in all.
        service.queue->after(1s, [&] { peer.lock()->invalidate(); });
        EXPECT_TRUE(isFailure(connection->sendAndWait(word("b"), 60s).error(), Failure::interrupted));
        EXPECT_EQ(engine.now() - start, 3s);
    });
}

TEST_F(Connections, AProgramThatEndsWaitsForNoAnswer) {
    Events answers;
    client.program->background([&answers, service = std::exchange(connection, nullptr)] {
        for (const char* text : {"a", "b"}) answers.push_back(service->sendAndWait(word(text), 60s).error().text);
    });
    engine.runUntilIdle();
    const Instant end = engine.now();
    // Ending the program breaks the wait for "a" at once. "b" fails without reaching the service,
    // which saw "a" alone, and no virtual time passes.
    client.program.reset();
    EXPECT_EQ(answers, (Events{interruptedText, interruptedText}));
    EXPECT_EQ(engine.now(), end);
    EXPECT_EQ(atService, Events{"a"});
}

TEST_F(Connections, AnEndpointTravelsAndIsInvalidOnceItsListenerHasGone) {
    auto listener = Listener::anonymous(client.queue);
    listener->accepted = [](const std::shared_ptr<Connection>& accepted) {
        accepted->resume();
        accepted->send(word("hello " + accepted->peer().bundle));
    };
    connection->send({{"endpoint", listener->endpoint()}}, [](const Result<Dictionary>&) {});
    engine.runUntilIdle();
    const Endpoint endpoint = unanswered.at(0).body.get("endpoint", Endpoint{});

    Events early, late;
    const auto first = Connection::toEndpoint(endpoint, service.queue);
    record(*first, early);
    first->resume();
    engine.runUntilIdle();
    listener->resume();
    // Nothing but the hello from connectLocked() has come from `first`, and that is enough to
    // outlast the limit on a first word.
    engine.advance(2 * firstWordLimit);

    listener.reset();
    const auto second = Connection::toEndpoint(endpoint, service.queue);
    record(*second, late);
    second->resume();
    engine.runUntilIdle();
    EXPECT_EQ(early, Events{"hello service"});
    EXPECT_EQ(late, Events{"invalid"});
}

TEST_F(Connections, AListenerWithoutItsNameIsInvalid) {
    // The service already serves this name, so the listener cannot have it.
    const auto listener = Listener::named("service", client.queue);
    listener->invalidated = [this] { atClient.push_back("no name"); };
    listener->resume();
    engine.runUntilIdle();
    EXPECT_EQ(atClient, Events{"no name"});
}

TEST_F(Connections, WhatThePeerWouldRefuseIsNotSent) {
    Dictionary deepest = word("deep");
    // Wraps valueDepthMax - 1 times around a first dictionary, so `deepest` has exactly the
    // greatest depth; one more level around it is refused.
    for (int depth = 1; depth < valueDepthMax; ++depth) deepest = {{"word", "deep"}, {"inside", std::move(deepest)}};
    EXPECT_TRUE(isFailure(connection->send({{"inside", deepest}}), Failure::tooLarge));
    EXPECT_TRUE(isFailure(connection->send(ballast(frameSizeMax)), Failure::tooLarge));
    // The array and the dictionary count too: max - 1 nulls plus 2 is one too many. Below, max - 3
    // nulls plus the array, the text and the dictionary is exactly max.
    EXPECT_TRUE(isFailure(connection->send({{"nulls", Array(binary::valueCountMax - 1)}}), Failure::tooLarge));
    EXPECT_FALSE(connection->send(deepest));
    EXPECT_FALSE(connection->send({{"word", "most"}, {"nulls", Array(binary::valueCountMax - 3)}}));
    ask("a");
    // A reply that is too large still ends the call: the client hears the failure instead.
    unanswered.at(0).reply(ballast(frameSizeMax));
    engine.runUntilIdle();
    EXPECT_EQ(atService, (Events{"deep", "most", "a"}));
    EXPECT_EQ(atClient, Events{makeError(Failure::tooLarge).text});
}

TEST_F(Connections, ASlowServiceMakesItsClientWaitAndAStuckOneNotForLong) {
    ask("a");
    service.queue->suspend();
    std::size_t sent = 0;
    const auto sendMuch = [&] {
        for (sent = 0; sent < 100; ++sent) EXPECT_FALSE(connection->send(ballast(100'000)));
    };
    client.queue->async(sendMuch);
    engine.advance(waitForReaderMax - 1s);
    EXPECT_LT(sent, 30u);
    // Past the limit the sender gives up waiting, and the rest of the hundred goes out without a
    // new full wait for each.
    engine.advance(2s);
    EXPECT_EQ(sent, 100u);

    service.queue->resume();
    engine.runUntilIdle();
    EXPECT_EQ(atService.size(), 101u);
    service.queue->suspend();
    // The service has read again in between, so the client is patient anew: giving up was not for
    // good.
    client.queue->async(sendMuch);
    engine.advance(waitForReaderMax - 1s);
    EXPECT_LT(sent, 30u);
    service.queue->resume();
    engine.runUntilIdle();
}

TEST_F(Connections, TwoProgramsThatSendEachOtherMuchAtOnceBothGetIt) {
    client.serve("back", [this](Connection& accepted) { record(accepted, atClient); });
    const auto back = service.connect("back");
    // Both queues are busy sending 3 MB, so neither program gets to its handlers until its loop is
    // done; two senders that wait for each other must still get through.
    for (const auto& [program, way] : {std::pair(&client, connection), std::pair(&service, back)})
        program->queue->async([way = way] {
            for (int count = 0; count < 30; ++count) EXPECT_FALSE(way->send(ballast(100'000)));
        });
    engine.advance(2 * waitForReaderMax);
    EXPECT_EQ(atService, Events(30, "ballast"));
    EXPECT_EQ(atClient, Events(30, "ballast"));
}

TEST_F(Connections, TakeTurnsSoThatNobodyWaitsForAnothersBacklog) {
    const auto other = client.connect("service");
    ask("a");
    other->send(word("b"));
    engine.runUntilIdle();
    atService.clear();

    service.queue->suspend();
    for (int count = 0; count < 1000; ++count) connection->send(word("flood"));
    connection->send(word("last"));
    engine.runUntilIdle();
    other->send(word("first"));
    other->send(word("second"));
    engine.runUntilIdle();
    service.queue->resume();
    engine.runUntilIdle();
    ASSERT_EQ(atService.size(), 1003u);
    // The two connections alternate, one message each, although the flood came first; within each
    // the order holds, so "last" is the end.
    EXPECT_EQ(Events(atService.begin(), atService.begin() + 4), (Events{"flood", "first", "flood", "second"}));
    EXPECT_EQ(atService.back(), "last");
}

TEST_F(Connections, AClientThatDoesNotReadIsDroppedAndItsBarriersRun) {
    ask("a");
    client.queue->suspend();
    const auto toClient = peer.lock();
    for (int i = 0; i < 40; ++i) {
        toClient->send(ballast(1 << 20));
        if (i == 10) toClient->barrier([this] { atService.push_back("barrier"); });
        engine.runUntilIdle();
        // 21 MiB are still tolerated, and the barrier waits with them.
        if (i == 20) {
            EXPECT_EQ(atService, Events{"a"});
        }
    }
    // The barrier runs although what was sent before it has not all left, since it never will;
    // then come the failure and the end.
    EXPECT_EQ(atService, (Events{"a", "barrier", makeError(Failure::overrun).text, "invalid"}));
    client.queue->resume();
}

TEST_F(Connections, APeerThatFloodsAWaitingCallerIsDropped) {
    Error error;
    client.queue->async([&] { error = connection->sendAndWait(word("a"), 60s).error(); });
    engine.runUntilIdle();
    const auto toClient = peer.lock();
    for (int i = 0; i < 40; ++i) {
        // The caller blocks its own queue, so what arrives piles up; after 20 MiB the wait still
        // has to go on.
        EXPECT_FALSE(i == 20 && error);
        toClient->send(ballast(1 << 20));
        engine.runUntilIdle();
    }
    EXPECT_TRUE(isFailure(error, Failure::interrupted));
    engine.advance(60s);
}

TEST_F(Connections, NonsenseCostsOnlyItsSendersConnection) {
    const Dictionary body = word("evil");
    const std::string method = "m";
    const Value number = 5;
    Bytes yourObject = *encodeFrame({FrameKind::reply}, {.values = {&number, 1}}, nullptr);
    // Turns a valid reply into the case named "an unknown object as a value" below by overwriting
    // one byte.
    yourObject[yourObject.size() - 9] = 15;
    const std::pair<const char*, Bytes> cases[] = {
        {"4 GiB", {0xff, 0xff, 0xff, 0xff}},
        {"too short", {1, 0, 0, 0, 1}},
        {"unknown kind", {0, 1, 0, 0, 99}},
        {"message without a dictionary", *encodeFrame({FrameKind::message}, {&body, &method}, nullptr)},
        {"call without a method", *encodeFrame({FrameKind::call}, {}, nullptr)},
        {"failure without an error", *encodeFrame({FrameKind::failure, 0, 1}, {&body}, nullptr)},
        {"call on an unknown object", *encodeFrame({FrameKind::call, 7}, {.method = &method}, nullptr)},
        {"release of an unknown object", *encodeFrame({FrameKind::release, 7, 1}, {}, nullptr)},
        {"an unknown object as a value", yourObject},
    };
    ask("a");
    for (const auto& [name, bytes] : cases) {
        SCOPED_TRACE(name);
        atService.clear();
        const auto raw = client.connectRaw("service");
        raw->write(bytes);
        engine.runUntilIdle();
        // Goes over the fixture's own connection, which must not notice the other's fate.
        ask("served");
        EXPECT_EQ(atService, (Events{makeError(Failure::nonsense).text, "invalid", "served"}));
    }
    EXPECT_EQ(atClient, Events{});
}

TEST_F(Connections, SilentOnesHoldATransactionForAWhileAndAreBoundedInNumber) {
    std::vector<std::unique_ptr<Stream>> silent;
    for (std::size_t i = 0; i < connectionsPerProcessMax + 5; ++i) silent.push_back(client.connectRaw("service"));
    engine.advance(firstWordLimit - 1s);
    // Five more were opened than one process may have, and those were refused, so they hold no
    // transaction.
    EXPECT_EQ(service.transactions(), static_cast<int>(connectionsPerProcessMax));
    engine.advance(1s);
    EXPECT_EQ(service.transactions(), 0);
    // The silent ones had used up this process's places, so being served shows that there is room
    // again.
    ask("a");
    EXPECT_EQ(atService.back(), "a");
}

}  // namespace
