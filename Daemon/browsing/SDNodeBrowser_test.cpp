#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDDomainBrowser.h"
#include "Daemon/browsing/SDManagedBrowser.h"
#include "Daemon/browsing/SDWorkgroupBrowser.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/BrowsingFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/SFOperation.h"

namespace {

class Neighbourhood : public TestBrowsing {
protected:
    const std::string smb = "_smb._tcp.", netbios = "_netbios._udp.", workgroups = "_workgroups._udp.";
};

TEST_F(Neighbourhood, EachKindHearsOnlyOfItsOwn) {
    OpenBrowser &network = open(kSFBrowserKindNetwork), &discs = open(kSFBrowserKindRemoteDisc);
    EXPECT_EQ(network.list(), "");
    EXPECT_EQ(discs.list(), "no list");
    world.advance(2s);
    publish({"Attic", smb, "local"});
    world.advance(1s);
    publish({"Elsewhere", smb, "x.y"});
    publish({"Den", "_optdisc._tcp.", "local"});
    world.advance(1s);
    EXPECT_EQ(network.list(), "Attic");
    EXPECT_EQ(discs.list(), "Den");
    EXPECT_EQ(std::pair(network.changes.size(), discs.changes.size()), std::pair(2ul, 2ul));

    OpenBrowser& shares = open(kSFBrowserKindNetwork, network.child("Attic"));
    world.advance(1h);
    EXPECT_EQ(shares.list(), "no list");
}

TEST_F(Neighbourhood, AServerThatComesAndGoesWithoutAPauseHidesNoOther) {
    const OpenBrowser& network = open(kSFBrowserKindNetwork);
    publish({"Attic", smb, "local"});
    for (int count = 0; count < 10; ++count) {
        publish({"Lamp", smb, "local"});
        world.advance(100ms);
        withdraw("Lamp", smb);
        world.advance(50ms);
    }
    EXPECT_TRUE(network.list().starts_with("Attic")) << network.list();
}

TEST_F(Neighbourhood, DomainsComeFromTheNetworkAndFromTheFact) {
    phone.setFact(facts::browseDomains, Array{"x.y", "w.x.y", "LOCAL"});
    publish({"Deep", smb, "w.x.y"});
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    OpenBrowser& top = open(kSFBrowserKindNetwork, root.child("x.y"));
    EXPECT_EQ(open(kSFBrowserKindNetwork, top.child("w")).list(), "Deep");

    Subscription onCable = discovery.announceDomain("office.example", 2);
    Subscription onRadio = discovery.announceDomain("OFFICE.example.", 3);
    onCable.cancel();
    world.advance(1s);
    EXPECT_EQ(root.list(), "office.example,x.y");
    phone.setFact(facts::browseDomains, Array{"w.x.y"});
    onRadio.cancel();
    world.advance(1s);
    EXPECT_EQ(root.list(), "w.x.y");
    EXPECT_EQ(top.list(), "");
}

TEST_F(Neighbourhood, AFailedSearchForDomainsBeginsAgainWithMulticastDNSAndSoonByItself) {
    const Subscription domain = discovery.announceDomain("office.example", 2);
    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    phoneDiscovery->fail({});
    EXPECT_EQ(root.list(), "");
    phone.setFact(facts::multicastName, "phone-2");
    world.advance(500ms);
    EXPECT_EQ(root.list(), "office.example");

    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    phoneDiscovery->fail({});
    const Subscription another = discovery.announceDomain("school.example", 2);
    world.advance(3s);
    EXPECT_EQ(root.list(), "office.example,school.example");
}

TEST_F(Neighbourhood, FewWorkgroupsAreCombinedAndManyAreListed) {
    phone.setPreference("WorkgroupThreshold", 2);
    publishHere({"SRV1", netbios, "A"});
    OpenBrowser &root = open(kSFBrowserKindNetwork), &printers = open(kSFBrowserKindPrinter);
    const struct {
        const char* workgroup;
        bool comes;
        const char *servers, *printers;
    } steps[] = {
        {"A", true, "srv1", "a"}, {"B", true, "srv1", "a,b"}, {"C", true, "a,b,c", "a,b,c"}, {"A", false, "b,c", "b,c"},
        {"C", false, "", "b"},    {"A", true, "srv1", "a,b"}, {"A", false, "", "b"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.comes ? publishHere({step.workgroup, workgroups, "local"}) : withdrawHere(step.workgroup, workgroups);
        EXPECT_EQ(root.list(), step.servers);
        EXPECT_EQ(printers.list(), step.printers);
    }
}

TEST_F(Neighbourhood, AServerThatAnnouncesSMBStandsForItsNetbiosNameOnlyMeanwhile) {
    publishHere({"OFFICE", workgroups, "local"});
    publishHere({"SRV1", netbios, "OFFICE"});
    publish({"Srv1", smb, "local"});
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    EXPECT_EQ(root.list(), "Srv1");
    EXPECT_EQ(open(kSFBrowserKindNetwork, open(kSFBrowserKindPrinter).child("office")).list(), "srv1");
    withdraw("Srv1", smb);
    world.advance(1s);
    EXPECT_EQ(root.list(), "srv1");
}

TEST_F(Neighbourhood, VolumesAreListedByServer) {
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    mounts->mount({.path = "/dvd", .remountURL = "smb://optical", .isOptical = true});
    for (const auto& [path, url] : {std::pair("/tmp", ""),
                                    {"/image", "file://localhost/disk.img"},
                                    {"/a", "sftp://ana@NAS.example/a"},
                                    {"/b", "sftp://nas.example/b"},
                                    {"/v6", "nfs://[fd00::1]:2050/"},
                                    {"/kfp", "kfp://old./x"},
                                    {"/named", "smb://The%20Den._smb._tcp.local/x"}})
        mounts->mount({path, url});
    world.advance(209ms);
    EXPECT_EQ(root.list(), "");
    world.advance(1ms);
    EXPECT_EQ(root.list(), "[fd00::1]*,nas.example*,old*,The Den*");
    EXPECT_EQ(listText(root.changes.back().sidebar), root.list() + ",All…");
    EXPECT_EQ(root.child("[fd00::1]")->url, "nfs://[fd00::1]:2050");
    EXPECT_EQ(daemon.run([] { return SDStatusMonitor::sharedMonitor()->mountPointsForServer("nas.example"); }),
              (std::vector<Path>{"/a", "/b"}));

    mount("/c", "sftp://nas.example/c");
    EXPECT_EQ(root.changes.size(), 2u);
    mount("/d", "smb://nas.example/d");
    EXPECT_EQ(root.child("nas.example")->url, "smb://nas.example");
}

TEST_F(Neighbourhood, AResolvedServerAndAVolumeOfItsHostBecomeOne) {
    publish({"Attic", smb, "local"});
    mount("/music", "smb://OTHERS.local./music");
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    EXPECT_EQ(root.list(), "Attic,others.local*");
    app.run([&] {
        auto& resolver = app.keep(std::make_unique<SFOperation>(kSFOperationKindResolver, [](auto&&...) {}));
        resolver->setProperty(root.child("Attic"), kSFOperationNodeKey);
        resolver->resume();
    });
    world.advance(1s);
    EXPECT_EQ(root.list(), "Attic*");

    daemon.run([] {
        for (std::size_t host = 0; host < SDStatusMonitor::namedHostsMax; ++host)
            SDStatusMonitor::sharedMonitor()->setServerNameForHost("Flood", std::to_string(host));
    });
    world.advance(1s);
    EXPECT_EQ(root.list(), "Attic,others.local*");
}

TEST_F(Neighbourhood, ANameThatIsAnnouncedForAnotherServersHostMergesNoServers) {
    mount("/a", "smb://attic.example/a");
    mount("/c", "smb://cellar.example/c");
    daemon.run([] { SDStatusMonitor::sharedMonitor()->setServerNameForHost("Attic.example", "cellar.example"); });
    OpenBrowser& root = open(kSFBrowserKindNetwork);
    EXPECT_EQ(root.list(), "attic.example*,cellar.example*");
    EXPECT_EQ(root.child("attic.example")->url, "smb://attic.example");
}

TEST_F(Neighbourhood, AStopTooManyDoesNoHarm) {
    phone.setFact(facts::browseDomains, Array{"x.y"});
    publishHere({"OFFICE", workgroups, "local"});
    publishHere({"SRV1", netbios, "OFFICE"});
    mount("/a", "nfs://nas/a");
    daemon.run([] {
        SDDomainBrowser::sharedBrowser()->stop();
        SDWorkgroupBrowser::sharedBrowser()->stop();
        SDConnectedBrowser::sharedBrowser()->stop();
        SDManagedBrowser::sharedBrowser()->stop();
        SDManagedBrowser::sharedBrowser()->setServers({{"Office", SFNodeCreate("Office", "Office")}});
    });
    EXPECT_EQ(open(kSFBrowserKindNetwork).list(), "nas*,Office,srv1,x.y");
    app.kill();
    EXPECT_TRUE(daemon.run([] { return SDManagedBrowser::sharedBrowser()->nodes().empty(); }));
}

}  // namespace
