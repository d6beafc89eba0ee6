#include <gtest/gtest.h>

#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/browsing/FakeGathery.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDLessonetBrowser.h"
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

TEST_F(Browsing, ASearchFollowsWhatManagementAllows) {
    addReceiver(first, {"Sofa"});
    openBrowser(lists);
    world.advance(1s);
    phone.setFact(facts::beamingAllowed, false);
    EXPECT_EQ(lists, (Texts{"Sofa", ""}));
    openBrowser(otherLists);
    world.advance(1h);
    EXPECT_FALSE(withServerBrowser([](auto& browser) { return browser.isFlicketEnabled(); }));
    phone.setFact(facts::beamingAllowed, true);
    world.advance(1s);
    EXPECT_EQ(lists.back() + otherLists.back(), "SofaSofa");
}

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

TEST_F(Browsing, PeersInTransferAndTheClassAreMergedIn) {
    const auto kit = FakeGathery::publishIn(daemon.program());
    phone.setFact(facts::lessonetEnabled, true);
    addReceiver(first, {"Sofa"});
    addReceiver(second, {"Desk"});
    TestProgram& app = openBrowser(lists);
    kit->find(kit->target(second, "Teacher"));
    world.advance(1s);

    const auto connected = daemon.run(SDConnectedBrowser::sharedBrowser).get();
    const SFNodeRef sender = SFNodeCreate("Sender", third), sofa = SFNodeCreate("Other name", "AAAAAAAAAAAA");
    daemon.run([&] {
        for (const SFNodeRef& person : {sender, sender, sofa}) connected->addFlicketPerson(person);
        for (const SFNodeRef& person : {sender, sofa, SFNodeCreate("", "never added")})
            connected->removeFlicketPerson(person);
    });
    world.advance(1ms);
    EXPECT_EQ(std::exchange(lists, {}), (Texts{"Sofa,Teacher", "Sofa*,Teacher,Sender*"}));
    world.advance(2s);
    EXPECT_EQ(lists, Texts{});
    world.advance(200ms);
    EXPECT_EQ(lists, Texts{"Sofa,Teacher,Sender*"});
    EXPECT_FALSE(sofa->hasKind(kSFNodeKindConnected));

    EXPECT_EQ(daemon.run(SDLessonetBrowser::sharedBrowser)->clientBundleID, "com.example.app");
    app.kill();
    EXPECT_EQ(kit->runningBrowsers(), 0u);
}

TEST_F(Browsing, AContactStaysOneEntryWhileOneOfTheDevicesIsInTransfer) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    signIn("me@example.com");
    for (const std::string& device : {first, second})
        addReceiver(device, {.computerName = device, .credentials = credentialsOf("ann@example.com")});
    openBrowser(lists);
    world.advance(5s);
    daemon.run([] { SDConnectedBrowser::sharedBrowser()->addFlicketPerson(SFNodeCreate("Ann", second)); });
    world.advance(1s);
    EXPECT_EQ(lists, (Texts{"Ann", "Ann*"}));
}

TEST_F(Browsing, OneClientCanStartOnlySoManyBrowses) {
    const auto neighborhood = [](const std::string& name, std::size_t domains) {
        const SFNodeRef node = nodeOfKind("", name, kSFNodeKindDomain);
        SFNodeAddKind(*node, kSFNodeKindRoot);
        while (node->domains.size() < domains) node->domains.insert(name + std::to_string(node->domains.size()));
        return node;
    };
    const auto open = [&](TestProgram& app, const SFNodeRef& node) -> SFBrowser& {
        return *app.run([&] {
            const auto changed = [this](const SFBrowser::Change& change) {
                if (change.error) lists.push_back(change.parent->realName + " " + std::to_string(change.error));
            };
            SFBrowser* browser = app.keep(std::make_unique<SFBrowser>(kSFBrowserKindFlicket, changed)).get();
            browser->openNode(node);
            return browser;
        });
    };
    const auto lookups = [this] {
        world.advance(1s);
        return discovery.lookupCount();
    };
    constexpr std::size_t most = SDNetworkBrowser::browsesPerProcessMax;
    TestProgram &greedy = phone.client(), &other = phone.client();
    open(greedy, neighborhood("huge", 100'000));
    ASSERT_EQ(lookups(), 0u);

    const SFNodeRef large = neighborhood("large", most - 1);
    SFBrowser& browser = open(greedy, large);
    EXPECT_EQ(lookups(), most - 1);
    open(greedy, neighborhood("two", 2));
    open(other, neighborhood("other", 2));
    EXPECT_EQ(lookups(), most + 1);
    greedy.run([&] {
        browser.closeNode(large);
        browser.openNode(neighborhood("again", 2));
    });
    EXPECT_EQ(lookups(), 4u);
    EXPECT_EQ(lists, (Texts{"huge 55", "two 55"}));
}

TEST_F(Browsing, OnlyContainersOpenAndOnlyOnce) {
    daemon.run([] {
        SDNetworkBrowser browser(std::string(kSFBrowserKindFlicket), SFNodeCreateRoot(kSFBrowserKindFlicket));
        const auto person = nodeOfKind("", first, kSFNodeKindPerson), server = nodeOfKind("", "s", kSFNodeKindHallonet);
        EXPECT_EQ(browser.addNode(server), -1);
        EXPECT_EQ(browser.openNode(person, "", 0), -1);
        EXPECT_EQ(browser.closeNode(person), 0);

        EXPECT_EQ(browser.openNode({}, "", 0), 0);
        EXPECT_EQ(browser.openNode(SFNodeCreateRoot(kSFBrowserKindFlicket), "", 0), 0);
        EXPECT_EQ(browser.addNode(server), -1);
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
        SDNetworkBrowser printers(std::string(kSFBrowserKindPrinter), SFNodeCreateRoot(kSFBrowserKindPrinter));
        printers.openNode({}, "", 0);
        printers.setMode(kSFBrowserModeOneOrNone);  // means nothing there
        servers.startBrowsingDomain("later");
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
Domain:                              later
HallonetBrowser
---------------
Mode:                                Low Power
Veilwave object:                     no
Domain:                              local
HallonetBrowser
---------------
Mode:                                Low Power
Veilwave object:                     no

)");
}

}  // namespace
