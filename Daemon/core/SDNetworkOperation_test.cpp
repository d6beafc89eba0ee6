#include "Daemon/core/SDNetworkOperation.h"

#include <gtest/gtest.h>

#include "Daemon/core/FakeWorkers.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/Archive.h"

namespace {

using Texts = std::vector<std::string>;
using Operation = std::shared_ptr<SDNetworkOperation>;

struct Owner : SDNetworkOperationDelegate {
    void networkOperation(SDNetworkOperation&, SFOperationEvent event, const Dictionary& results) override {
        if (onEvent) onEvent();
        const auto error = unarchive<Error>(results.at(kSFOperationErrorKey));
        events.push_back(error ? error->domain + " " + std::to_string(error->code)
                               : std::string(SFOperationEventToString(event)) + " " + results.get("Detail", ""));
    }

    Texts events;
    Task onEvent;
};

struct NetworkOperation : testing::Test {
    NetworkOperation() {
        program.run([&] { *Program::current().shared<OperationWorkers>() = workers.factories(); });
    }

    Operation make(std::string_view kind, const Dictionary& properties = {}) {
        return program.keep(program.run([&] {
            const auto operation = std::make_shared<SDNetworkOperation>(kind);
            operation->delegate = owner;
            for (const auto& [key, value] : properties) operation->setProperty(value, key);
            return operation;
        }));
    }
    void set(const Operation& operation, std::string_view key, Value value) {
        program.run([&] { operation->setProperty(value, key); });
    }
    // Answers the events that it has caused.
    Texts resume(const Operation& operation) {
        program.run([&] {
            operation->resume();
            EXPECT_EQ(owner->events, Texts{}) << "an event came before resume() had returned";
        });
        world.settle();
        return std::exchange(owner->events, {});
    }

    FakeWorkers workers;
    const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
    TestWorld world;
    TestProgram& program = world.addDevice().client();
    const Value node = SFNodeCreate("Ada", "0123456789ab");
    const Dictionary items{{kSFOperationItemsKey, Array{"file:///a"}}, {"token", Bytes{1}}};
};

TEST_F(NetworkOperation, WhatCannotBeginIsReported) {
    const struct {
        std::string_view kind;
        Dictionary properties;
        Texts events;
    } cases[] = {
        {"Nonsense", {}, {"POSIX 22"}},
        {kSFOperationKindEjecter, {{kSFOperationNodeKey, node}}, {"POSIX 22"}},  // has no factory here
        {kSFOperationKindSender, {{kSFOperationItemsKey, items}}, {"POSIX 22"}},
        {kSFOperationKindSender, {{kSFOperationItemsKey, items}, {kSFOperationNodeKey, "Ada"}}, {"POSIX 22"}},
        {kSFOperationKindSender, {{kSFOperationItemsKey, Dictionary{}}, {kSFOperationNodeKey, node}}, {"POSIX 22"}},
        {kSFOperationKindResolver, {}, {"POSIX 22"}},
        {kSFOperationKindResolver, {{kSFOperationNodeKey, node}}, {"SFNodeError -2"}},
        {kSFOperationKindResolver, {{kSFOperationNodeKey, node}, {kSFOperationProtocolKey, "smb"}}, {}},
        {kSFOperationKindReceiver, {}, {}},
        {kSFOperationKindReceiver, {{kSFOperationHTTPServerConnectionKey, node}}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.kind) + c.properties.description());
        EXPECT_EQ(resume(make(c.kind, c.properties)), c.events);
        EXPECT_EQ(workers.takeCalls(), Texts{});
    }
    EXPECT_EQ(program.device.log->count("HTTPServerConnection is NULL"), 1);
    EXPECT_EQ(program.device.log->count("HTTPServerConnection is invalid"), 1);
}

TEST_F(NetworkOperation, ASenderGetsItemsTokensAndItsClient) {
    const Operation sender = make(kSFOperationKindSender, {{kSFOperationItemsKey, items}, {"SessionID", "S"}});
    sender->connection = {.process = 7, .entitlements = {{"application-identifier", "ABCDE12345.app"}}};
    EXPECT_EQ(resume(sender), Texts{"POSIX 22"});
    set(sender, kSFOperationNodeKey, node);
    EXPECT_EQ(resume(sender), Texts{});

    const auto session = workers.sender.lock();
    EXPECT_EQ(session->person, "0123456789ab");
    EXPECT_EQ(session->items, Array{"file:///a"});
    EXPECT_EQ(session->sandboxExtensions, (Dictionary{{"token", Bytes{1}}}));
    EXPECT_EQ(session->properties.at(kSFOperationSessionIDKey), Value("S"));
    EXPECT_EQ(session->clientBundleID, "app");
    EXPECT_EQ(session->client.auditToken(), sender->connection->auditToken());

    workers.agrees = false;
    EXPECT_EQ(resume(sender), Texts{"POSIX 37"});
    EXPECT_EQ(workers.takeCalls(), Texts{"start"});
}

TEST_F(NetworkOperation, AReceiverIsBuiltScheduledAndAccepted) {
    const Operation receiver =
        make(kSFOperationKindReceiver,
             {{kSFOperationHTTPServerConnectionKey, std::make_shared<FakeWorkers::ServerConnection>()},
              {kSFOperationContactsOnlyKey, true}});
    resume(receiver);
    resume(receiver);
    EXPECT_EQ(workers.takeCalls(), (Texts{"contacts", "start", "schedule"}));

    set(receiver, kSFOperationDestinationURLKey, "file:///here");
    set(receiver, kSFOperationExtractStirpicImagesKey, true);
    set(receiver, kSFOperationReceiverUserReplyDataKey, Bytes{9});
    EXPECT_EQ(resume(receiver), Texts{});
    EXPECT_EQ(workers.takeCalls(), (Texts{"to file:///here", "accept"}));
    EXPECT_TRUE(workers.receiver.lock()->extracts);
    EXPECT_EQ(workers.receiver.lock()->replyData, Bytes{9});

    workers.agrees = false;
    EXPECT_EQ(resume(receiver), Texts{"POSIX 1"});

    // A new worker must be scheduled before anything is accepted.
    program.run([&] { receiver->invalidate(); });
    workers.takeCalls();
    resume(receiver);
    resume(receiver);
    EXPECT_EQ(workers.takeCalls(), (Texts{"contacts", "start", "schedule"}));
}

TEST_F(NetworkOperation, PropertiesReachARunningControllerButTheKindIsFixed) {
    const Operation controller = make(kSFOperationKindController, {{"Early", 1}});
    resume(controller);
    set(controller, "Late", 2);
    set(controller, "Early", {});
    set(controller, kSFOperationKindKey, "Sender");
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "set Late", "set Early"}));
    program.run([&] {
        EXPECT_EQ(controller->copyPropertyForKey(kSFOperationKindKey), Value("Controller"));
        EXPECT_EQ(controller->copyPropertyForKey("Late"), Value(2));
        EXPECT_TRUE(controller->copyPropertyForKey("Early").isNull());
    });
}

TEST_F(NetworkOperation, AStatusWorkerIsCountedOnceHoweverOftenItIsResumed) {
    const Operation status = make(kSFOperationKindStatus);
    program.run([&] { status->invalidate(); });
    EXPECT_EQ(program.run(gStatusOperationCount), 0);
    resume(status);
    resume(status);
    EXPECT_EQ(program.run(gStatusOperationCount), 1);
    program.run([&] { status->invalidate(); });
    EXPECT_EQ(program.run(gStatusOperationCount), 0);
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "stop", "start", "stop"}));
}

TEST_F(NetworkOperation, AWorkerThatWasStoppedIsHeardNoMore) {
    const Operation information = make(kSFOperationKindInformation);
    resume(information);
    const auto stopped = workers.settings.lock();
    resume(information);
    program.run([&] { stopped->notifyDelegate(kSFOperationEventInformation, {}); });
    EXPECT_EQ(owner->events, Texts{});
}

TEST_F(NetworkOperation, ALoggerLogsAtEachResume) {
    const Operation logger = make(kSFOperationKindLogger);
    resume(logger);
    set(logger, kSFOperationProtocolKey, "mail");
    set(logger, kSFOperationSessionIDKey, "S");
    resume(logger);
    EXPECT_EQ(workers.takeCalls(), (Texts{"log none none", "log mail S"}));
}

TEST_F(NetworkOperation, TheDelegateMayDropItInsideAnEvent) {
    program.run([&] {
        Operation listener = std::make_shared<SDNetworkOperation>(kSFOperationKindListener);
        listener->delegate = owner;
        listener->resume();
        EXPECT_EQ(listener->description(), "server\n");
        owner->onEvent = [&] { listener.reset(); };
        FakeWorkers::Listener& server = *workers.listener.lock();
        server.notifyDelegate(kSFOperationEventInformation, {{"Detail", "kept"}});
    });
    EXPECT_EQ(owner->events, Texts{"Information kept"});
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "stop"}));
    EXPECT_TRUE(workers.listener.expired());
}

}  // namespace
