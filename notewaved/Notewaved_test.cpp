#include "notewaved/Notewaved.h"

#include <gtest/gtest.h>

#include <csignal>

#include "notewaved/NWDServer.h"
#include "notewaved/Probes.h"
#include "platform/kondu/Call.h"
#include "platform/testing/TestWorld.h"

// The delivery rules are judged from outside, in tests/notewaved.
namespace {

Dictionary message(std::string_view method, Dictionary fields = {}) {
    fields.merge(note::makeMessage(method));
    return fields;
}

struct Notewaved : testing::Test {
    Notewaved() {
        connection.message = [this](kondu::Message delivery) { deliveries.push_back(std::move(delivery.body)); };
        send("register", {{"name", "card"}, {"token", 7u}, {"options", 8u}, {"pn", "first"}});
        send("suspend");
    }

    void send(std::string_view method, Dictionary fields = {}) {
        connection.send(message(method, std::move(fields)));
        world.settle();
    }
    void post(Value userInfo) { send("post", {{"name", "card"}, {"object", "secret code"}, {"userinfo", userInfo}}); }

    std::vector<Dictionary> deliveries;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& daemon = phone.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    TestProgram& app = phone.client({.identifier = "app", .sandboxed = true});
    kondu::Connection& connection =
        *app.keep(kondu::Connection::toService(std::string(note::serviceName), app.program().mainQueue));
};

TEST_F(Notewaved, TheDumpShowsRegistrationsButNoPayload) {
    send("register", {{"name", "other"}, {"token", 8u}, {"options", 12u}, {"pn", "second"}});
    post("secret info");
    daemon.signal(SIGUSR1);
    for (const char* line : {"Registrations: <first (", "token: 8 options: C", "Register-all Forbidden: true"})
        EXPECT_TRUE(phone.log->contains(line)) << line;
    EXPECT_TRUE(phone.log->contains("Message Queue: " +
                                    Value(Array{Dictionary{{"name", "card"}, {"token", 7u}}}).description()));
    EXPECT_FALSE(phone.log->contains("Broadcasting Forbidden"));
    EXPECT_FALSE(phone.log->contains("secret"));
}

TEST_F(Notewaved, WhatIsHeldIsBoundedInBytesToo) {
    for (int i = 0; i < 3; ++i) post(Bytes(1 << 20));
    EXPECT_EQ(deliveries.size(), 0u);
    for (int i = 0; i < 2; ++i) post(Bytes(1 << 20));
    EXPECT_EQ(deliveries.size(), 4u);
}

TEST_F(Notewaved, ATokenRegisteredAgainReplacesTheOlderAndCanBeRemoved) {
    send("register", {{"name", "card"}, {"token", 7u}, {"options", 1u}});
    post(1);
    EXPECT_EQ(deliveries.size(), 1u);
    send("unregister", {{"tokens", Array{99u, 7u}}});
    post(2);
    send("unsuspend");
    EXPECT_EQ(deliveries.size(), 1u);
}

TEST_F(Notewaved, OnlyPostsOfTheSameObjectAreCoalesced) {
    send("register", {{"name", "door"}, {"token", 8u}, {"options", 4u}});
    for (const char* object : {"front", "back", "front"}) send("post", {{"name", "door"}, {"object", object}});
    send("unsuspend");
    ASSERT_EQ(deliveries.size(), 2u);
    EXPECT_EQ(deliveries[0].at("object"), "back");
    EXPECT_EQ(deliveries[1].at("object"), "front");
}

TEST_F(Notewaved, ALiveObjectInUserInfoIsRefusedAndReleased) {
    const auto object = kondu::makeTarget([](const kondu::Call&) {});
    post(Array{object});
    EXPECT_EQ(object.use_count(), 1);
    send("unsuspend");
    EXPECT_EQ(deliveries.size(), 0u);
}

TEST_F(Notewaved, SendsWhatItHoldsBeforeItEnds) {
    for (int i = 0; i < 3; ++i) post(Bytes(200'000));
    phone.stop();
    EXPECT_EQ(daemon.exitStatuses(), std::vector{0});
    EXPECT_EQ(phone.log->count("Interruption - exiting now."), 1);
    EXPECT_TRUE(phone.log->contains("received termination imminent"));
    EXPECT_EQ(deliveries.size(), 3u);
}

TEST_F(Notewaved, EndsAfterASecondWhenAClientDoesNotRead) {
    app.program().mainQueue->suspend();
    for (int i = 0; i < 3; ++i) post(Bytes(1'200'000));
    phone.stop();
    EXPECT_EQ(daemon.exitStatuses(), std::vector{0});
}

TEST(NotewavedStart, EndsWithAnErrorWhenItCannotGetItsName) {
    TestWorld world;
    TestProgram& daemon = world.addDevice().install({.identifier = "nameless", .runAtLoad = true}, notewavedMain);
    world.settle();
    EXPECT_EQ(daemon.exitStatuses(), std::vector{1});
}

TEST(NotewavedStart, TheServerIsConfiguredOnlyBeforeItStarts) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    phone.run([&] {
        notewaved_configuration configuration{.flags = 1, .targetQueue = Program::current().mainQueue};
        startNoteServer(configuration);
        EXPECT_FALSE(configuration.server);

        const auto server = std::make_shared<NWDServer>(configuration);
        server->start();
        EXPECT_FALSE(server->createEndpoint());
        server->setMakeNewClient([](auto) { return nullptr; });
        server->start();
        server->setServiceName("late");
        EXPECT_EQ(server->serviceName(), "");
        EXPECT_TRUE(server->createEndpoint());
    });
    EXPECT_TRUE(phone.log->contains("Error: Starting before make new client is set"));
    EXPECT_TRUE(phone.log->contains("Error: Service name set but already started. Ignoring."));
}

TEST(Probes, DescribeMessages) {
    const Dictionary fields{{"name", "n"}, {"object", "o"}, {"options", 2u}, {"token", 9u}};
    EXPECT_EQ(describeClientMessage(message("post", fields)), "[ post v1 'n' 'o' PostToAllSessions ]");
    EXPECT_EQ(describeClientMessage(message("register", fields)), "[ register v1 'n' 'o' Drop 9 ]");
    EXPECT_EQ(describeClientMessage(message("ping")), "[ ping v1 ]");
}

}  // namespace
