#include "Daemon/flicket/peers/SDHallonetBrowser.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/TestPeers.h"
#include "Daemon/metrics/FlicketRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/Text.h"

namespace {

using Texts = std::vector<std::string>;

const std::string first = "aaaaaaaaaaaa", second = "bbbbbbbbbbbb", third = "cccccccccccc";
const std::string beaming = "_flicket._tcp.", smb = "_smb._tcp.", rfb = "_rfb._tcp.";
const std::string ann = "ann@example.com", me = "me@example.com";

// Keeps what it was last told, as an owner does.
struct Owner final : SDHallonetBrowserDelegate {
    void hallonetNodesDidChange(SDHallonetBrowser& browser) override {
        nodes = browser.nodes();
        ++changes;
    }

    SFNodeList nodes;
    int changes = 0;
};

class Browser : public testing::Test, protected TestPeers {
protected:
    void browse(const Texts& types = {beaming}, const std::string& domain = "local") {
        phone.run([&] {
            SDStatusMonitor::sharedMonitor()->activate();
            browser = std::make_shared<SDHallonetBrowser>(domain, types);
            browser->delegate = owner;
            browser->sessionID = "session";
            browser->start();
        });
        world.advance(1ms);
    }

    void TearDown() override {
        phone.run([this] { browser.reset(); });
    }

    // "Name/secondary name[computer names of the siblings]", sorted.
    Texts listed() const {
        Texts lines;
        for (const SFNodeRef& node : owner->nodes) {
            Texts siblings;
            for (const SFNodeRef& sibling : node->siblingNodes.value_or(SFNodeList{}))
                siblings.push_back(sibling->computerName);
            lines.push_back(node->displayName + (node->secondaryName.empty() ? "" : "/" + node->secondaryName) +
                            (node->siblingNodes ? "[" + join(siblings, ",") + "]" : ""));
        }
        std::ranges::sort(lines);
        return lines;
    }

    void post(std::string_view name) {
        phone.run([&] { NotificationCenter::current()->post(name); });
        world.settle();
    }

    int sessionsBegun() const { return phone.log->count("Hallonet discovery started"); }

    const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
    std::shared_ptr<SDHallonetBrowser> browser;
    Contact annsCard{.identifier = "A", .givenName = "Ann", .emailAddresses = {ann}};
};

TEST_F(Browser, ListsOnlyReceiversThatAnsweredAndCanBeSentTo) {
    browse();
    addReceiver("AAAAAAAAAAAA", {"Sofa"});
    addReceiver(second, {.computerName = "Old", .flags = "3"});
    addReceiver(third, {});
    addReceiver("dddddddddddd", {.computerName = "Broken", .failure = posixError(posix::timedOut)});
    addReceiver("abcdef01234", {"Short"});
    addReceiver("abcdef0123456", {"Long"});
    addReceiver(phone.run(copyFlicketID), {"Myself"});
    receivers["eeeeeeeeeeee"] = {"On the cable"};
    publish({"eeeeeeeeeeee", beaming, "local"}, {{"flags", "487"}}, MemoryDiscovery::defaultInterface);

    ASSERT_EQ(listed(), Texts{"Sofa"});
    EXPECT_EQ(probed, (Texts{first, second, third, "dddddddddddd"}));
    const SFNode& sofa = *owner->nodes.front();
    EXPECT_EQ(sofa.realName + " " + sofa.serviceName + " " + sofa.domain, first + " AAAAAAAAAAAA local");
    EXPECT_EQ(sofa.kinds, (SFNameSet{"Hallonet", "Monogram", "Person", "Unknown"}));
    EXPECT_TRUE(phone.log->contains("Identity discovery denied"));

    receivers["dddddddddddd"].failure = {};
    setTxtRecord("dddddddddddd", beaming, {{"flags", "8"}});
    withdraw("AAAAAAAAAAAA");
    EXPECT_EQ(listed(), Texts{"Broken"});
}

TEST_F(Browser, ListsThisDeviceWhenAskedTo) {
    phone.setPreference("ShowMeInTunnelhop", true);
    browse();
    addReceiver(phone.run(copyFlicketID), {"Myself"});
    EXPECT_EQ(listed(), Texts{"Myself"});
}

TEST_F(Browser, ShowsAContactsDevicesAsOneNode) {
    saveContact(annsCard);
    browse();
    addReceiver(second, {"Phone", "P1", credentialsOf(ann)});
    addReceiver(first, {"Pad", "T1", credentialsOf(ann)});
    addReceiver(third, {"Desk", "D1", {credentialsOf(ann).record, credentialsOf("eve@example.com").chain}});
    EXPECT_EQ(listed(), (Texts{"Ann[Phone,Pad]", "Desk"}));

    setTxtRecord(first, beaming, {{"flags", "359"}});
    EXPECT_EQ(probed.size(), 3u);

    withdraw(second);
    EXPECT_EQ(listed(), (Texts{"Ann[Pad]", "Desk"}));
    EXPECT_EQ(owner->nodes.back()->realName, second);
    withdraw(first);
    EXPECT_EQ(listed(), Texts{"Desk"});
}

TEST_F(Browser, ListsOwnDevicesOneByOneUnlessTheyAreCoalesced) {
    signIn(me);
    saveContact({.identifier = "M", .givenName = "Max", .emailAddresses = {me}});
    phone.run([] { *ContactStore().setMeCard("M"); });
    browse();
    addReceiver(first, {"Old", "P1", credentialsOf(me)});
    addReceiver(second, {"New", "P1", credentialsOf(me)});
    addReceiver(third, {"Pad", "T1", credentialsOf(me)});
    EXPECT_EQ(listed(), (Texts{"Max/New", "Max/Old", "Max/T1"}));
    EXPECT_TRUE(owner->nodes.front()->hasKind(kSFNodeKindMe));

    phone.setPreference("CoalesceMe", true);
    post(kStatusContactsChanged);
    EXPECT_EQ(listed(), Texts{"Max[Old,New,Pad]"});
}

TEST_F(Browser, FollowsChangesOfTheContacts) {
    const std::string work = "work@example.com";
    annsCard.emailAddresses.push_back(work);
    saveContact(annsCard);
    browse();
    addReceiver(first, {"Phone", "P1", credentialsOf(ann)});
    addReceiver(second, {"Office", "D1", credentialsOf(work)});
    ASSERT_EQ(listed(), Texts{"Ann[Phone,Office]"});

    saveContact({.identifier = "A", .givenName = "Anna", .emailAddresses = {ann}});
    EXPECT_EQ(listed(), (Texts{"Anna[Phone]", "Office"}));
}

TEST_F(Browser, LooksUpTheAccountOfAContactThatItKnowsUnderANewAddress) {
    const std::string other = "ann@example.org";
    saveContact(annsCard);
    browse();
    addReceiver(first, {"Phone", "P1", credentialsOf(ann, {other})});

    saveContact({.identifier = "A", .givenName = "Ann"});
    ASSERT_EQ(listed(), Texts{"Phone"});
    saveContact({.identifier = "B", .givenName = "Annie", .emailAddresses = {other}});
    EXPECT_EQ(accountLookups(), 1);
    EXPECT_EQ(listed(), Texts{"Annie[Phone]"});
}

TEST_F(Browser, RecognisesAStrangerWhoBecomesAContactOnEitherSide) {
    browse();
    addReceiver(first, {"Phone", "P1", credentialsOf(ann)});
    addReceiver(second, {"Desk"});
    ASSERT_EQ(listed(), (Texts{"Desk", "Phone"}));
    saveContact(annsCard);
    world.advance(2s);
    EXPECT_EQ(listed(), (Texts{"Ann[Phone]", "Desk"}));

    receivers[second] = {"Desk", "D1", credentialsOf(ann)};
    world.advance(15s);
    EXPECT_EQ(listed(), Texts{"Ann[Phone,Desk]"});
}

TEST_F(Browser, HearsOfAStrangersNewNameAndOfNothingElse) {
    browse();
    addReceiver(first, {"Sofa"});
    const int changes = owner->changes;
    world.advance(1min);
    EXPECT_EQ(owner->changes, changes);
    receivers[first] = {"Kitchen"};
    world.advance(15s);
    EXPECT_EQ(listed(), Texts{"Kitchen"});
    EXPECT_EQ(owner->changes, changes + 1);
}

TEST_F(Browser, GoesThroughACrowdOnlyWhenSomebodyListsIt) {
    struct Indifferent final : SDHallonetBrowserDelegate {
        void hallonetNodesDidChange(SDHallonetBrowser&) override {}
    };
    constexpr int crowd = 100;
    browse();
    const auto indifferent = std::make_shared<Indifferent>();
    phone.run([&] { browser->delegate = indifferent; });
    for (int number = 0; number < crowd; ++number) addReceiver(formatText("%012d", number), {"Sofa"});
    world.advance(1s);
    const auto looks = [this] { return phone.log->count("Unable to coalesce"); };  // one for each node each time
    EXPECT_EQ(looks(), 0);
    EXPECT_EQ(phone.run([&] { return browser->nodes().size(); }), crowd);
    EXPECT_EQ(looks(), crowd);
}

TEST_F(Browser, HidesAReceiverThatRefusesUntilItAnswersAgain) {
    saveContact(annsCard);
    browse();
    addReceiver(first, {"Phone", "P1", credentialsOf(ann)});
    receivers[first].failure = posixError(posix::inputOutput).withUnderlying(posixError(posix::connectionRefused));
    phone.run([&] { browser->connectionRefused(*SFNodeCreate("", first)); });
    world.advance(12s);
    EXPECT_EQ(listed(), Texts{});

    receivers[first].failure = {};
    world.advance(5s);
    EXPECT_EQ(listed(), Texts{"Ann[Phone]"});
    world.advance(1h);
    EXPECT_EQ(probed.size(), 4u);
}

TEST_F(Browser, HidesAReceiverThatWentWithoutNotice) {
    browse();
    addReceiver(first, {"Sofa"});
    receivers[first].failure = posixError(posix::timedOut);
    world.advance(15s);
    EXPECT_EQ(listed(), Texts{});
    receivers[first].failure = {};
    world.advance(5s);
    EXPECT_EQ(listed(), Texts{"Sofa"});
}

TEST_F(Browser, ListsAReceiverAsSoonAsItTellsItsName) {
    browse();
    const TestPeers::Receiver silent[] = {{}, {.failure = posixError(posix::timedOut)}};
    for (const auto& receiver : silent) {
        addReceiver(first, receiver);
        ASSERT_EQ(listed(), Texts{});
        receivers[first] = {"Sofa"};
        world.advance(5s);
        EXPECT_EQ(listed(), Texts{"Sofa"});
        withdraw(first);
    }
    world.advance(1h);
    EXPECT_EQ(probed.size(), 4u);
}

TEST_F(Browser, ARecordThatTakesLongToReadHoldsUpNoMainQueue) {
    leaveRecordsUnread();
    addReceiver(first, {.computerName = "Ann's phone", .credentials = credentialsOf(ann)});
    browse();
    bool ran = false;
    phone.run([&] { Program::current().mainQueue->after(1s, [&] { ran = true; }); });
    world.advance(2s);
    EXPECT_TRUE(ran);
    EXPECT_EQ(listed(), Texts{});
    world.advance(10s);
    EXPECT_EQ(listed(), Texts{"Ann's phone"});
}

TEST_F(Browser, AStrangerInheritsNothingWithTheNameOfADeviceThatIsGone) {
    signIn(me);
    saveContact({.identifier = "M", .givenName = "Max", .emailAddresses = {me}});
    browse();
    addReceiver(first, {"Pad", "T1", credentialsOf(me)});
    ASSERT_TRUE(owner->nodes.at(0)->hasKind(kSFNodeKindMe));
    receivers[first] = {"Max"};
    phone.run([&] { browser->connectionRefused(*SFNodeCreate("", first)); });
    world.advance(6s);
    EXPECT_EQ(owner->nodes.at(0)->kinds, (SFNameSet{"Hallonet", "Monogram", "Person", "Unknown"}));
}

TEST_F(Browser, RunsOnlyWhileScreenAndRadiosAreOn) {
    addReceiver(first, {"Sofa"});
    browse();
    for (const FactInfo* fact : {&facts::screenOn, &facts::bluetooth, &facts::wifi}) {
        SCOPED_TRACE(fact->name);
        phone.setFact(*fact, false);
        EXPECT_TRUE(phone.run([&] { return browser->nodes().empty(); }));
        world.advance(1s);
        EXPECT_EQ(listed(), Texts{});
        EXPECT_EQ(discovery.lookupCount() + ether.advertisements().size(), 0u);

        phone.setFact(*fact, true);
        world.advance(1s);
        EXPECT_EQ(listed(), Texts{"Sofa"});
    }
}

TEST_F(Browser, RestartsOnceAtTheTimeLastAskedFor) {
    browse();
    const struct {
        std::string_view earlier, later;
        Duration delay;
    } cases[] = {
        {kStatusWirelessPowerChanged, kStatusMulticastDNSChanged, 1s},
        {kStatusMulticastDNSChanged, kStatusWirelessPowerChanged, 250ms},
    };
    for (const auto& c : cases) {
        const int before = sessionsBegun();
        post(c.earlier);
        world.advance(100ms);
        post(c.later);
        world.advance(c.delay - 1ms);
        EXPECT_EQ(sessionsBegun(), before);
        world.advance(1ms);
        EXPECT_EQ(sessionsBegun(), before + 1);
        world.advance(1h);
        EXPECT_EQ(sessionsBegun(), before + 1);
    }
}

TEST_F(Browser, StartsAgainAfterAFailedBrowseButNotAfterItsEnd) {
    phoneDiscovery->fail(discoveryError::make(discoveryError::unknown));
    browse();
    phoneDiscovery->fail({});
    world.advance(2s);
    EXPECT_EQ(sessionsBegun(), 1);

    phoneDiscovery->fail(discoveryError::make(discoveryError::unknown));
    phoneDiscovery->fail({});
    world.advance(2s);
    EXPECT_EQ(sessionsBegun(), 2);

    phone.run([&] {
        browser->start();
        NotificationCenter::current()->post(kStatusScreenStateChanged);
        browser->invalidate();
    });
    world.advance(1h);
    EXPECT_EQ(discovery.lookupCount() + ether.advertisements().size(), 0u);
}

TEST_F(Browser, WakesReceiversWithTheAccountsHashes) {
    browse();
    EXPECT_EQ(ether.advertisements(), (std::vector<Bytes>{*fromHex("01000000000000000000")}));
    signIn(me);
    world.advance(2s);
    EXPECT_EQ(ether.advertisements(),
              (std::vector<Bytes>{*fromHex("01" + hexHashOf(me).substr(0, 4) + "00000000000000")}));

    phone.setPreference("DisableFlicketAdvertising", true);
    world.advance(20s);
    EXPECT_TRUE(ether.advertisements().empty());
    addReceiver(first, {"Sofa"});
    EXPECT_EQ(listed(), Texts{"Sofa"});
}

TEST_F(Browser, InDemoModeAdvertisesNothingAndLooksEverywhere) {
    phone.setPreference("EnableDemoMode", true);
    browse({"_flicket-demo._tcp."});
    receivers[first] = {"Sofa"};
    publish({first, "_flicket-demo._tcp.", "local"}, {{"flags", "487"}}, MemoryDiscovery::defaultInterface);
    EXPECT_EQ(listed(), Texts{"Sofa"});
    EXPECT_TRUE(ether.advertisements().empty());
}

TEST_F(Browser, ReportsItsPeersAndItsSession) {
    saveContact(annsCard);
    browse();
    world.advance(2s - 1ms);
    addReceiver(first, {"Phone", "P1", credentialsOf(ann)});
    addReceiver(second, {"Pad", "T1", credentialsOf(ann)});
    addReceiver(third, {});
    phone.run([&] {
        browser->transfersInitiated = 3;
        browser->stop();
    });
    world.settle();

    const RecordedMetrics recorded(phone.folder);
    const auto peers = recorded.records<QMTSharingFlicketPeerDiscoveredInfo>(metricID::flicketPeerDiscoveredInfo);
    ASSERT_EQ(peers.size(), 2u);
    EXPECT_EQ(peers[0].get("modelName", ""), "P1");
    EXPECT_EQ(peers[0].get("hallonetDiscovery", 0), 2000);
    EXPECT_TRUE(peers[0].get("verifiableIdentity", false));

    const auto sessionAt = [&](std::size_t index) {
        return recorded.records<QMTSharingFlicketSessionInfo>(metricID::flicketSessionInfo).at(index);
    };
    const Dictionary session = sessionAt(0);
    EXPECT_EQ(session.get("sessionID", ""), "session");
    EXPECT_EQ(session.at("browserID"), peers[0].at("browserID"));
    for (const auto& [key, number] : {std::pair{"firstDiscovery", 2000},
                                      {"totalPeersDiscovered", 2},
                                      {"maxPeersDiscovered", 1},
                                      {"transfersInitiated", 3}})
        EXPECT_EQ(session.get(key, -1), number) << key;

    phone.run([&] { browser->start(); });
    world.settle();
    phone.run([&] { browser->stop(); });
    EXPECT_EQ(sessionAt(1).get("transfersInitiated", -1), 0) << "each is counted once";
}

TEST_F(Browser, ASessionThatFoundNobodySaysSo) {
    browse();
    phone.run([&] { browser->stop(); });
    world.settle();
    EXPECT_EQ(RecordedMetrics(phone.folder).lines(metrics::dashboardFile).back().get("firstDiscovery", 0), -1);
}

TEST_F(Browser, KeepsAServerUntilItIsLostUnderAllTypes) {
    phone.setFact(facts::multicastName, "Mine");
    for (const std::string& type : {smb, rfb}) publish({"Attic", type, "local"});
    publish({"mine", smb, "local"});
    browse({smb, rfb});
    EXPECT_EQ(listed(), Texts{"Attic"});
    EXPECT_EQ(owner->changes, 1);

    withdraw("Attic", smb);
    ASSERT_EQ(listed(), Texts{"Attic"});
    EXPECT_EQ(owner->nodes.front()->protocols, Texts{"vnc"});
    withdraw("Attic", rfb);
    EXPECT_EQ(listed(), Texts{});
}

TEST_F(Browser, AsksAServerOnceAndBrieflyWhatItIs) {
    browse({smb});
    const std::pair<std::string, Bytes> colors[] = {{"1,2,255", {1, 2, 255}}, {"1,2", {}}, {"1,2,256", {}}};
    for (const auto& [text, color] : colors) {
        publish({"Attic", smb, "local"});
        publish({"Attic", "_device-info._tcp.", "local"}, {{"model", "Tower"}, {"casecolor", text}, {"diskrev", "7"}});
        const SFNode& node = *owner->nodes.at(0);
        EXPECT_EQ(std::tie(node.model, node.color, node.flags), std::tuple("Tower", color, 7u));
        EXPECT_EQ(discovery.lookupCount(), 1u);
        for (const std::string type : {"_smb._tcp.", "_device-info._tcp."}) withdraw("Attic", type);
    }

    publish({"Silent", smb, "local"});
    EXPECT_EQ(discovery.lookupCount(), 2u);
    world.advance(30s);
    EXPECT_EQ(discovery.lookupCount(), 1u);

    phone.run([&] { browser->setMode(kSFBrowserModeOneOrNone); });
    world.advance(1ms);
    EXPECT_EQ(listed(), Texts{"Silent"});
    EXPECT_EQ(discovery.lookupCount(), 1u);
    const int changes = owner->changes;
    phone.run([&] { browser->setMode(kSFBrowserModeOneOrNone); });
    EXPECT_EQ(owner->changes, changes) << "the list must not blink";
}

TEST_F(Browser, ReadsTheRecordsOfRemoteDiscsAndWorkgroups) {
    publish({"Den", "_optdisc._tcp.", "local"}, {{"sys", "dkVF=0x204,dkDT=3"}});
    browse({"_optdisc._tcp."});
    const SFNode disc = *owner->nodes.at(0);
    EXPECT_TRUE(disc.hasKind(kSFNodeKindOptDisc));
    EXPECT_EQ(std::tie(disc.flags, disc.supportedMedia), std::tuple(0x204u, 3u));

    const auto publishHere = [&](const ServiceInstance& service) {
        return phone.run([&] { return *phoneDiscovery->publish(service, 1, {{"comment", "Files"}}, 0, [](auto&) {}); });
    };
    const auto server = publishHere({"BOX", "_netbios._udp.", "office"});
    const auto workgroup = publishHere({"Office", "_workgroups._udp.", "local"});
    publish({"FAR", "_netbios._udp.", "office"});
    browse({"_netbios._udp."}, "office");
    ASSERT_EQ(listed(), Texts{"box/Files"});
    EXPECT_EQ(owner->nodes.front()->url + " " + owner->nodes.front()->workgroup, "smb://box office");
    browse({"_workgroups._udp."});
    ASSERT_EQ(listed(), Texts{"office"});
    EXPECT_TRUE(owner->nodes.front()->hasKind(kSFNodeKindWorkgroup));
}

}  // namespace
