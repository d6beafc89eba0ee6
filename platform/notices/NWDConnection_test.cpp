#include "platform/notices/NWDConnection.h"

#include <gtest/gtest.h>

#include "platform/kondu/testing/FakeLauncher.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct Wrappers : testing::Test {
    Wrappers() {
        listener->accepted = [this](std::shared_ptr<kondu::Connection> connection) {
            const auto wrapper = NWDConnection::withPeerConnection(std::move(connection), service.queue);
            wrapper->setHandleMessage([this](Dictionary message, std::int64_t number) {
                messages.push_back(std::move(message));
                numbers.push_back(number);
                Semaphore().wait(1s);
            });
            wrapper->start();
            accepted = wrapper;
        };
        listener->resume();
    }

    std::vector<Dictionary> messages;
    std::vector<std::int64_t> numbers;
    VirtualEngine engine;
    FakeLauncher launcher{engine};
    FakeLauncher::Process service = launcher.start("service"), client = launcher.start("client");
    std::shared_ptr<kondu::Listener> listener = kondu::Listener::named("service", service.queue);
    std::weak_ptr<NWDConnection> accepted;
    std::shared_ptr<NWDConnection> outgoing = NWDConnection::withServiceName("service", client.queue);
};

TEST_F(Wrappers, TheAcknowledgementComesBeforeTheHandlerWhichDoesNotSeeItsKey) {
    outgoing->start();
    const Instant start = engine.now();
    EXPECT_EQ(outgoing->sendMessage({{"a", 1}}, 5s), Error{});
    EXPECT_EQ(engine.now(), start);
    outgoing->sendMessage({{"b", 2}});
    engine.advance(5s);
    EXPECT_EQ(messages, (std::vector<Dictionary>{{{"a", 1}}, {{"b", 2}}}));
    EXPECT_EQ(numbers, (std::vector<std::int64_t>{1, 2}));
}

TEST_F(Wrappers, AnInterruptedOutgoingOneCancelsItselfAndBothAreFreed) {
    int invalidations = 0;
    outgoing->addInvalidationHandler([&] { ++invalidations; });
    outgoing->start();
    outgoing->sendMessage({});
    engine.advance(5s);
    accepted.lock()->invalidate();
    engine.runUntilIdle();
    EXPECT_EQ(invalidations, 1);
    EXPECT_TRUE(accepted.expired());
    EXPECT_EQ(outgoing.use_count(), 1);

    outgoing->addInvalidationHandler([&] { ++invalidations; });
    EXPECT_EQ(invalidations, 2);
    EXPECT_TRUE(outgoing->sendMessage({}));
}

TEST_F(Wrappers, WhatAServiceSendsHoldsATransactionAndLeavesAheadOfItsEnd) {
    std::vector<int> received;
    outgoing->setHandleMessage(
        [&](const Dictionary& message, std::int64_t) { received.push_back(message.get("n", 0)); });
    outgoing->start();
    outgoing->sendMessage({});
    engine.advance(5s);
    service.run([&] {
        const auto wrapper = accepted.lock();
        for (int n : {1, 2, 3}) wrapper->sendMessage({{"n", n}, {"ballast", Bytes(40'000)}});
        EXPECT_GT(service.transactions(), 0);
        wrapper->invalidate();
    });
    engine.runUntilIdle();
    EXPECT_EQ(received, (std::vector{1, 2, 3}));
    EXPECT_EQ(service.transactions(), 0);
}

TEST_F(Wrappers, OneThatWasNeverStartedBecomesInvalidToo) {
    bool invalid = false;
    outgoing->addInvalidationHandler([&] { invalid = true; });
    const std::weak_ptr<NWDConnection> watched = outgoing;
    std::exchange(outgoing, nullptr)->invalidate();
    engine.runUntilIdle();
    EXPECT_TRUE(invalid);
    EXPECT_TRUE(watched.expired());
}

}  // namespace
