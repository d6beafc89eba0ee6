#include <gtest/gtest.h>

#include "Daemon/core/FakeWorkers.h"
#include "Daemon/core/LegacyOperation.h"
#include "Daemon/core/TestConveyd.h"
#include "platform/kondu/Limits.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFBrowser.h"
#include "vuvidir/SFOperation.h"

namespace {

using Texts = std::vector<std::string>;

struct FakeBrowser : BrowserWorker {
    explicit FakeBrowser(Texts& calls) : calls(calls) {}

    int openNode(SFNodeRef node, const std::string& protocol, std::uint64_t) override {
        delegate.lock()->networkBrowser(*this, node ? node : root, protocol, 0);
        return 0;
    }
    int closeNode(SFNodeRef node) override { return note("close " + (node ? node->realName : "root")); }
    int addNode(SFNodeRef node) override { return note("add " + node->realName); }
    int removeNode(SFNodeRef node) override { return note("remove " + node->realName); }
    void setMode(std::int64_t mode) override { note("mode " + std::to_string(mode)); }
    SFNodeList childrenForNode(SFNodeRef) override { return {SFNodeCreate("Ada", "ada")}; }
    SFNodeList sidebarChildren() override { return {SFNodeCreate("All", "all")}; }
    void invalidate() override { note("invalidate"); }

    int note(std::string call) {
        calls.push_back(std::move(call));
        return 0;
    }

    Texts& calls;
    SFNodeRef root;
};

struct Legacy : testing::Test {
    struct Event {
        SFOperationEvent code;
        Dictionary results;

        Error error() const { return unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}); }
    };

    void addRows(CoreRegistry& registry) {
        registry.workers = workers.factories();
        registry.browser = [this](const std::string&, SFNodeRef root) {
            const auto browser = std::make_shared<FakeBrowser>(workers.calls);
            browser->root = root;
            return browser;
        };
    }

    // Creates an operation in the client, sets the properties and resumes it.
    SFOperation& start(TestProgram& client, auto kind, const Dictionary& properties = {}) {
        const auto& operation = client.keep(client.run([&] {
            auto made = std::make_shared<SFOperation>(kind, [this](SFOperationEvent code, const Dictionary& results) {
                events.push_back({code, results});
            });
            for (const auto& [key, value] : properties) made->setProperty(value, key);
            made->resume();
            return made;
        }));
        world.settle();
        return *operation;
    }
    SFBrowser& browse(TestProgram& client, std::string_view kind) {
        const auto& browser = client.keep(client.run([&] {
            auto made = std::make_shared<SFBrowser>(kind, [this](const auto& change) { changes.push_back(change); });
            made->openNode({}, "session");
            return made;
        }));
        world.settle();
        return *browser;
    }
    void report(const auto& worker, SFOperationEvent event, const Dictionary& results = {}) {
        daemon.run([&] { worker.lock()->notifyDelegate(event, results); });
        world.settle();
    }
    Dictionary announceConnection() {
        report(workers.listener, kSFOperationEventNewOperation,
               {{kSFOperationHTTPServerConnectionKey, std::make_shared<FakeWorkers::ServerConnection>()},
                {kSFOperationContactsOnlyKey, true}});
        return events.back().results;
    }

    FakeWorkers workers;
    std::vector<Event> events;
    std::vector<SFBrowser::Change> changes;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& daemon = installConveyd(phone, {[this](CoreRegistry& registry) { addRows(registry); }});
    TestProgram& app = entitledClient(phone);
    TestProgram& stranger = phone.client({.identifier = "com.example.stranger"});
};

TEST_F(Legacy, NodesImagesAndErrorsCrossInBothDirections) {
    start(app, kSFOperationKindSender,
          {{kSFOperationItemsKey, Dictionary{{kSFOperationItemsKey, Array{"file:///a"}}}},
           {kSFOperationNodeKey, SFNodeCreate("Ada", "ada")},
           {kSFOperationFileIconKey, Bytes{1, 2}},
           {kSFOperationSmallFileIconKey, "no image"}});
    {
        const auto session = workers.sender.lock();
        ASSERT_TRUE(session);
        EXPECT_EQ(session->person, "ada");
        EXPECT_EQ(session->clientBundleID, "com.example.app");
        EXPECT_EQ(session->properties.at(kSFOperationFileIconKey), Value(Bytes{1, 2}));
        EXPECT_TRUE(session->properties.at(kSFOperationSmallFileIconKey).isNull());
    }

    const Error error{"SFOperation", -2, "Not enough space", {{"Needed", 5}}};
    report(workers.sender, kSFOperationEventErrorOccurred,
           {{kSFOperationErrorKey, archive(error.withUnderlying(posixError(posix::noSpace)))},
            {kSFOperationSenderNodeKey, SFNodeCreate("Bo", "bo")}});
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].error(), error);
    EXPECT_EQ(events[0].results.at(kSFOperationSenderNodeKey).object<SFNode>()->displayName, "Bo");

    app.kill();
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "stop"}));
    EXPECT_TRUE(workers.sender.expired());
}

TEST_F(Legacy, SettingsAreForEntitledClientsOnly) {
    for (TestProgram* client : {&stranger, &app}) {
        const bool entitled = client == &app;
        SFOperation& controller = start(*client, kSFOperationKindController);
        Texts want{"start"};
        for (const auto key :
             {kSFOperationDiscoverableModeKey, kSFOperationHeldDiscoverableModeKey, kSFOperationLegacyModeEnabledKey,
              kSFOperationWirelessEnabledKey, kSFOperationBluetoothEnabledKey}) {
            client->run([&] { controller.setProperty(true, key); });
            if (entitled) want.push_back("set " + std::string(key));
        }
        world.settle();
        report(workers.settings, kSFOperationEventInformation);
        EXPECT_EQ(workers.takeCalls(), want);
        EXPECT_EQ(events.size(), entitled ? 1u : 0u);
    }
}

TEST_F(Legacy, OnlyAnEntitledClientSendsAsAnotherApp) {
    TestProgram& notes = phone.client({.identifier = "com.example.notes",
                                       .entitlements = {{"application-identifier", "EXAMPLE123.com.example.notes"}}});
    for (const auto& [client, sentAs] : {std::pair(&notes, "com.example.notes"), {&app, "com.velmar.Preferences"}}) {
        start(*client, kSFOperationKindSender,
              {{kSFOperationItemsKey, Dictionary{{kSFOperationItemsKey, Array{"file:///a"}}}},
               {kSFOperationNodeKey, SFNodeCreate("Ada", "ada")},
               {kSFOperationBundleIDKey, "com.velmar.Preferences"}});
        EXPECT_EQ(workers.sender.lock()->clientBundleID, sentAs);
    }
}

TEST_F(Legacy, AnAnnouncedReceiverIsTakenOverOnce) {
    start(app, kSFOperationKindListener);
    const Dictionary announcement = announceConnection();
    EXPECT_FALSE(announcement.contains(kSFOperationHTTPServerConnectionKey));
    EXPECT_EQ(announcement.get("Operation", ""), workers.receiver.lock()->sessionID);

    start(app, SFOperation::Announced{announcement});
    world.advance(2 * LegacyOperation::claimLimit);
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "contacts", "start", "schedule"}));
    report(workers.receiver, kSFOperationEventAskUser);
    EXPECT_EQ(events.back().code, kSFOperationEventAskUser);

    start(stranger, SFOperation::Announced{announcement});
    EXPECT_TRUE(events.back().error().is(posix::domain, posix::invalidArgument));
    EXPECT_EQ(workers.takeCalls(), Texts{});
}

TEST_F(Legacy, AReceiverThatNobodyTakesOverIsDropped) {
    start(app, kSFOperationKindListener);
    const std::pair<const char*, Task> ends[] = {
        {"its connection ends", [&] { report(workers.receiver, kSFOperationEventCancelled); }},
        {"time passes", [&] { world.advance(LegacyOperation::claimLimit); }},
        {"the listener's client goes", [&] { app.kill(); }},
    };
    for (const auto& [name, end] : ends) {
        announceConnection();
        EXPECT_FALSE(workers.receiver.expired()) << name;
        end();
        EXPECT_TRUE(workers.receiver.expired()) << name;
    }
}

TEST_F(Legacy, PeopleAreShownToEntitledClientsOnly) {
    const struct {
        TestProgram& client;
        std::string_view kind;
        std::size_t children, sidebar;
    } cases[] = {{app, kSFBrowserKindFlicket, 1, 0},
                 {stranger, kSFBrowserKindFlicket, 0, 0},
                 {stranger, kSFBrowserKindNetwork, 1, 1}};
    for (const auto& c : cases) {
        changes.clear();
        browse(c.client, c.kind);
        ASSERT_EQ(changes.size(), 1u);
        EXPECT_TRUE(SFNodeIsRoot(*changes[0].parent));
        EXPECT_EQ(changes[0].protocol, "session");
        EXPECT_EQ(changes[0].children.size(), c.children);
        EXPECT_EQ(changes[0].sidebar.size(), c.sidebar);
    }
}

TEST_F(Legacy, ABrowserGetsItsClientsCallsAndEndsWithIt) {
    SFBrowser& browser = browse(app, kSFBrowserKindNetwork);
    app.run([&] {
        browser.addNode(*SFNodeCreate("", "a"));
        browser.removeNode(*SFNodeCreate("", "b"));
        browser.setMode(kSFBrowserModeLowPower);
        browser.closeNode();
    });
    world.settle();
    app.kill();
    EXPECT_EQ(workers.takeCalls(), (Texts{"add a", "remove b", "mode 2", "close root", "invalidate"}));
}

TEST_F(Legacy, AClientIsToldOnceWhenTheDaemonIsLost) {
    start(app, kSFOperationKindStatus);
    browse(app, kSFBrowserKindNetwork);
    daemon.restart();
    world.advance(10s);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].error().code, kSFStatusNoConnection);
    ASSERT_EQ(changes.size(), 2u);
    EXPECT_EQ(changes[1].error, kSFStatusNoConnection);
}

TEST_F(Legacy, AnOperationWhosePropertyCannotBeSentFailsWithoutRunning) {
    start(app, kSFOperationKindListener, {{kSFOperationFileIconKey, Bytes(kondu::frameSizeMax + 1)}});
    ASSERT_EQ(events.size(), 1u);
    EXPECT_TRUE(kondu::isFailure(events[0].error(), kondu::Failure::tooLarge));
    EXPECT_EQ(workers.takeCalls(), Texts{});
}

TEST_F(Legacy, OneProcessCannotMakeTheDaemonHoldMuch) {
    const Bytes ballast(6 << 20);
    SFOperation& first = start(stranger, kSFOperationKindStatus, {{"a", ballast}, {"b", ballast}, {"c", ballast}});
    for (int round = 0; round < 4; ++round) stranger.run([&] { first.setProperty(ballast, "a"); });
    start(app, kSFOperationKindStatus, {{"a", ballast}, {"b", ballast}, {"c", ballast}});
    EXPECT_EQ(events.size(), 0u) << "what is replaced does not count, nor what others hold";

    start(stranger, kSFOperationKindStatus, {{"a", ballast}, {"b", ballast}, {"c", ballast}});
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].error().code, posix::noMemory);

    SFBrowser& browser = browse(stranger, kSFBrowserKindNetwork);
    for (const char* name : {"one", "two", "three"}) {
        EXPECT_EQ(changes.back().error, 0) << name;
        const SFNodeRef node = SFNodeCreate(name, name);
        node->iconData = ballast;
        stranger.run([&] { browser.addNode(*node); });
        world.settle();
    }
    EXPECT_EQ(changes.back().error, posix::noMemory);
}

TEST_F(Legacy, TheLibraryWorksInsideTheDaemon) {
    SFOperation& controller = start(daemon, kSFOperationKindController);
    report(workers.settings, kSFOperationEventInformation);
    EXPECT_EQ(events.size(), 1u);
    daemon.run([&] { controller.cancel(); });
    world.settle();
    EXPECT_EQ(workers.takeCalls(), (Texts{"start", "stop"}));
}

}  // namespace
