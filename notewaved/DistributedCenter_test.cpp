#include "platform/notices/DistributedCenter.h"

#include <gtest/gtest.h>

#include "notewaved/Notewaved.h"
#include "platform/kondu/Limits.h"
#include "platform/queues/Semaphore.h"
#include "platform/testing/TestWorld.h"

// The client library against the real daemon.
namespace {

using Heard = std::vector<std::string>;
using WhileSuspended = DistributedCenter::WhileSuspended;

struct Distributed : testing::Test {
    DistributedCenter::Handler recorder() {
        return [this](const DistributedNotification& notification) {
            heard.push_back(notification.name + "/" + notification.object.value_or("none") +
                            notification.userInfo.get("text", ""));
        };
    }
    Subscription& observe(DistributedCenter::Observation observation) {
        return observer.keep(observer.run([&] { return center()->observe(observation, recorder()); }));
    }
    static Error post(TestProgram& program, std::string_view name, std::optional<std::string> object = {},
                      std::optional<Dictionary> userInfo = {}) {
        return program.run([&] { return center()->post(name, object, userInfo); });
    }
    static std::shared_ptr<DistributedCenter> center() { return DistributedCenter::current(); }

    Heard settled() {
        world.settle();
        return std::exchange(heard, {});
    }

    Heard heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& daemon = phone.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    TestProgram& observer = phone.client({.identifier = "observer"});
    TestProgram& poster = phone.client({.identifier = "poster"});
};

TEST_F(Distributed, WhatWaitsForAStuckHandlerIsBoundedAndOthersGoOn) {
    const auto stuck = observer.program().makeQueue("stuck");
    stuck->suspend();
    observe({.name = "big", .queue = stuck});
    observe({.name = "big"});
    for (int i = 0; i < 40; ++i) {
        post(poster, "big", {}, Dictionary{{"ballast", Bytes(1 << 20)}});
        EXPECT_EQ(settled().size(), 1u);
    }
    stuck->resume();
    EXPECT_EQ(settled().size(), 32u);
    post(poster, "big");
    EXPECT_EQ(settled().size(), 2u);
}

TEST_F(Distributed, DeliversByNameAndObjectAlsoWithoutAnObjectAndToThePosterItself) {
    observe({.name = "a"});
    observe({.object = "x"});
    post(poster, "a");
    post(poster, "A", "y");
    post(poster, "b", "x", Dictionary{{"text", "!"}});
    EXPECT_EQ(settled(), (Heard{"a/none", "b/x!"}));
    post(observer, "a", "y");
    EXPECT_EQ(settled(), Heard{"a/y"});
}

TEST_F(Distributed, RefusesWhatTheDaemonWouldDropAndKeepsItsConnection) {
    observe({});
    EXPECT_TRUE(post(observer, ""));
    EXPECT_TRUE(post(observer, "a", {}, Dictionary{{"endpoint", Array{Endpoint{}}}}));
    EXPECT_TRUE(post(observer, "a", {}, Dictionary{{"huge", Bytes(kondu::frameSizeMax)}}));
    EXPECT_EQ(phone.log->count("Not posting"), 3);
    EXPECT_FALSE(post(observer, "fine"));
    EXPECT_EQ(settled(), Heard{"fine/none"});
}

TEST_F(Distributed, RemovalAlsoStopsWhatIsAlreadyQueued) {
    const auto queue = observer.program().makeQueue("slow");
    Subscription& subscription = observe({.name = "a", .queue = queue});
    observer.run([&] {
        for (const char* name : {"a", "b"}) center()->addObserver(this, {.name = name, .queue = queue}, recorder());
        center()->addObserver(&world, {.name = "b", .object = "kept", .queue = queue}, recorder());
    });
    queue->suspend();
    post(poster, "a");
    post(poster, "b", "kept");
    world.settle();
    subscription.cancel();
    observer.run([&] { center()->removeObserver(this); });
    queue->resume();
    EXPECT_EQ(settled(), Heard{"b/kept"});
    EXPECT_EQ(phone.log->count("unregister token"), 3);
}

TEST_F(Distributed, AHandlerMayObservePostAndRemoveItself) {
    const Instant start = world.engine.now();
    observer.run([&] {
        center()->addObserver(this, {.name = "first", .queue = center()->ownQueue()}, [this](const auto&) {
            center()->removeObserver(this);
            center()->addObserver(&world, {.name = "second"}, recorder());
            center()->post("second");
        });
    });
    for (int i = 0; i < 2; ++i) post(poster, "first");
    EXPECT_EQ(settled(), Heard{"second/none"});
    EXPECT_EQ(world.engine.now(), start);
}

TEST_F(Distributed, AfterALossItSuspendsRegistersAndPostsAgainInThatOrder) {
    observe({.name = "held", .behaviour = WhileSuspended::hold});
    observe({.name = "now", .behaviour = WhileSuspended::deliverImmediately});
    observer.run([] { center()->setSuspended(true); });
    daemon.kill();
    for (int i = 0; i < 499; ++i) EXPECT_FALSE(post(observer, "other"));
    EXPECT_FALSE(post(observer, "held"));
    EXPECT_TRUE(post(observer, "one too many"));
    world.advance(10s);
    EXPECT_EQ(settled(), Heard{});

    post(poster, "now");
    EXPECT_EQ(settled(), (Heard{"held/none", "now/none"}));
}

TEST_F(Distributed, ObservingWaitsAtMostTwoSecondsAndStillTakesEffect) {
    daemon.start();
    Semaphore wake(world.engine);
    daemon.kill();  // the launcher takes a second to start it again
    phone.beforeEachStart([wake](Program&) { wake.wait(); });
    const Instant start = world.engine.now();
    observe({.name = "a"});
    EXPECT_EQ(world.engine.now() - start, 2s);
    wake.signal();
    world.settle();
    post(poster, "a");
    EXPECT_EQ(settled(), Heard{"a/none"});
}

TEST(DistributedWithoutADaemon, NeitherWaitsNorKeepsTrying) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Instant start = world.engine.now();
    phone.run([&] {
        DistributedCenter::current()->addObserver(&world, {}, [](const auto&) {});
        EXPECT_TRUE(DistributedCenter::current()->flush(5s));
    });
    EXPECT_EQ(world.engine.now(), start);
    world.advance(1h);
    EXPECT_LE(phone.log->count("No program serves"), 3);
}

}  // namespace
