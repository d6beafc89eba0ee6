#include <gtest/gtest.h>

#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/browsing/SDNetworkBrowser.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/peers/TestPeers.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/SFBrowser.h"

namespace {

using Texts = std::vector<std::string>;

const std::string first = "aaaaaaaaaaaa", second = "bbbbbbbbbbbb", third = "cccccccccccc";

SFNodeRef nodeOfKind(const std::string& displayName, const std::string& realName, std::string_view kind) {
    const SFNodeRef node = SFNodeCreate(displayName, realName);
    SFNodeAddKind(*node, kind);
    return node;
}

struct FakeSource final : ConnectedNodeSource, LessonetNodeSource {
    void setClientBundleID(const std::string& identifier) override { bundleID = identifier; }
    void start() override { ++clients; }
    void stop() override { --clients; }
    SFNodeList nodes() override { return items; }
    SFNodeList flicketNodes() override { return items; }
    int addNode(const SFNodeRef&) override { return 0; }
    int removeNode(const SFNodeRef&) override { return 0; }
    void addFlicketPerson(const SFNodeRef&) override {}
    void removeFlicketPerson(const SFNodeRef&) override {}

    SFNodeList items;
    std::string bundleID;
    int clients = 0;
};

class Browsing : public testing::Test, protected TestPeers {
protected:
    // An app that browses for peers, and notes each list that it gets as one text.
    TestProgram& openBrowser(Texts& lists) {
        TestProgram& app = entitledClient(phone);
        app.run([&] {
            const auto changed = [&lists](const SFBrowser::Change& change) {
                Texts names;
                for (const SFNodeRef& node : change.children)
                    names.push_back(node->displayName + (node->hasKind(kSFNodeKindConnected) ? "*" : ""));
                lists.push_back(join(names, ","));
            };
            app.keep(std::make_unique<SFBrowser>(kSFBrowserKindFlicket, changed))->openNode({}, "session");
        });
        world.settle();
        return app;
    }

    template <class Function>
    auto withServerBrowser(Function function) {
        return daemon.run([&] { return function(*SDServerBrowser::sharedBrowser()); });
    }

    // Notes the notifications of that name, each with its neighbourhood.
    void observe(std::string_view name) {
        daemon.run([&] {
            daemon.keep(NotificationCenter::current()->observe(name, [this](const Notification& notification) {
                notifications.push_back(notification.userInfo.get(kBrowsingNeighborhoodNameKey, ""));
            }));
        });
    }

    Texts lists, otherLists, notifications;
    TestProgram& daemon = installConveyd(phone, {addBrowsingRows});
};

TEST_F(Browsing, AClientHearsOfNobodyAfterThreeSecondsAndOfABurstOnce) {
    openBrowser(lists);
    world.advance(3s - 1ms);
    EXPECT_EQ(lists, Texts{});
    world.advance(1h);

    addReceiver(first, {"Sofa"});
    world.advance(150ms);
    addReceiver(second, {"Desk"});
    world.advance(198ms);
    EXPECT_EQ(lists, Texts{""});
    world.advance(1ms);
    withdraw(first);
    world.advance(1s);
    EXPECT_EQ(lists, (Texts{"", "Sofa,Desk", "Desk"}));
}

TEST_F(Browsing, ClientsShareOneBrowseThatEndsWithTheLast) {
    observe(kBrowsingFlicketStatusChanged);
    addReceiver(first, {"Sofa"});
    TestProgram& app = openBrowser(lists);
    world.advance(1s);
    TestProgram& other = openBrowser(otherLists);
    world.advance(200ms);
    EXPECT_EQ(otherLists, Texts{"Sofa"});
    EXPECT_EQ(probed.size(), 1u);

    app.kill();
    EXPECT_TRUE(withServerBrowser(std::mem_fn(&SDServerBrowser::isFlicketEnabled)));
    EXPECT_EQ(notifications.size(), 1u);
    other.kill();
    EXPECT_FALSE(withServerBrowser(std::mem_fn(&SDServerBrowser::isFlicketEnabled)));
    EXPECT_EQ(notifications.size(), 2u);
    EXPECT_EQ(discovery.lookupCount() + ether.advertisements().size(), 0u);
}

TEST_F(Browsing, NothingIsBrowsedWhereBeamingIsForbidden) {
    phone.setFact(facts::beamingAllowed, false);
    addReceiver(first, {"Sofa"});
    openBrowser(lists);
    world.advance(1h);
    EXPECT_EQ(lists, Texts{""});
    EXPECT_EQ(probed, Texts{});
}

TEST_F(Browsing, ConnectedPeersAndTheClassAreMergedIn) {
    const auto connected = std::make_shared<FakeSource>(), lessonet = std::make_shared<FakeSource>();
    connected->items = {nodeOfKind("Other name", "AAAAAAAAAAAA", kSFNodeKindConnected),
                        nodeOfKind("Sender", third, kSFNodeKindConnected),
                        nodeOfKind("Idle", "idle", kSFNodeKindPerson)};
    lessonet->items = {nodeOfKind("Teacher", second, kSFNodeKindLessonet)};
    daemon.program().publish<ConnectedNodeSource>(connected);
    daemon.program().publish<LessonetNodeSource>(lessonet);
    phone.setFact(facts::lessonetEnabled, true);
    addReceiver(first, {"Sofa"});
    addReceiver(second, {"Desk"});

    TestProgram& app = openBrowser(lists);
    world.advance(1s);
    connected->items.clear();
    daemon.run([&] { NotificationCenter::current()->post(kBrowsingConnectedChanged, connected.get()); });
    world.advance(1ms);
    EXPECT_EQ(lists, (Texts{"Sofa*,Teacher,Sender*", "Sofa,Teacher"}));
    EXPECT_EQ(lessonet->bundleID, "com.example.app");

    app.kill();
    EXPECT_EQ(std::pair(connected->clients, lessonet->clients), std::pair(0, 0));
}

TEST_F(Browsing, OnlyContainersOpenAndOnlyOnce) {
    daemon.program().publish<ConnectedNodeSource>(std::make_shared<FakeSource>());
    daemon.run([] {
        SDNetworkBrowser browser(std::string(kSFBrowserKindFlicket), SFNodeCreateRoot(kSFBrowserKindFlicket));
        const auto person = nodeOfKind("", first, kSFNodeKindPerson), server = nodeOfKind("", "s", kSFNodeKindHallonet);
        EXPECT_EQ(browser.addNode(server), -1);
        EXPECT_EQ(browser.openNode(person, "", 0), -1);
        EXPECT_EQ(browser.closeNode(person), 0);

        EXPECT_EQ(browser.openNode({}, "", 0), 0);
        EXPECT_EQ(browser.openNode(SFNodeCreateRoot(kSFBrowserKindFlicket), "", 0), 0);
        EXPECT_EQ(browser.addNode(server), 0);
        EXPECT_EQ(browser.removeNode(server), 0);
        EXPECT_EQ(browser.removeNode(person), -1);
        browser.closeNode({});
        EXPECT_FALSE(SDServerBrowser::sharedBrowser()->isFlicketEnabled());
    });
}

TEST_F(Browsing, ServersAreBrowsedByDomainAndTheModeReachesTheLocalOne) {
    observe(kBrowsingHallonetChanged);
    withServerBrowser([](SDServerBrowser& servers) {
        for (const char* domain : {"local", "local", "example.com"}) servers.startBrowsingDomain(domain);
        servers.stopBrowsingDomain("local");
        servers.stopBrowsingDomain("never started");
    });
    publish({"Attic", "_smb._tcp.", "local"});
    EXPECT_EQ(notifications, Texts{"local"});
    EXPECT_EQ(withServerBrowser([](auto& servers) { return servers.hallonetNodesForDomain("local").size(); }), 1u);

    const std::string state = withServerBrowser([](SDServerBrowser& servers) {
        SDNetworkBrowser client(std::string(kSFBrowserKindNetwork), SFNodeCreateRoot(kSFBrowserKindNetwork));
        client.setMode(kSFBrowserModeLowPower);
        client.openNode({}, "", 0);
        return servers.description();
    });
    EXPECT_EQ(state, R"(ServerBrowser
--------------
Mode:                                Low Power
Hallonet Browsers:
Domain:                              example.com
HallonetBrowser
---------------
Mode:                                Default
Veilwave object:                     no
Domain:                              local
HallonetBrowser
---------------
Mode:                                Low Power
Veilwave object:                     no

)");
}

}  // namespace
