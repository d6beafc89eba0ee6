#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/receiver/TestReceiver.h"
#include "Daemon/status/TestMonitor.h"
#include "Daemon/status/WakeAdvertisement.h"
#include "platform/apps/AppRegistry.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"

namespace {

struct Server : TestReceiver {
    bool isPublished() const { return !discovery.published().empty(); }
    bool isScanning() const { return ether.scannerCount() > 0; }

    void hear(const Bytes& advertisement) {
        const Subscription onAir = ether.advertise(advertisement);
        world.advance(100ms);
    }

    const Bytes fromStranger = generateDataFromEmails({"eve@example.com"});
};

TEST_F(Server, ASenderWakesItAndItGoesBackToScanningWhenNobodyComes) {
    phone.setPreference("EnableDemoMode", false);
    startDaemon();
    hear(Bytes(8, 1));
    EXPECT_TRUE(isScanning() && !isPublished());

    hear(fromStranger);
    ASSERT_TRUE(isPublished() && !isScanning());
    const MemoryDiscovery::Published service = discovery.published().front();
    EXPECT_EQ(service.service.name.size(), 12u);
    EXPECT_EQ(service.port, 8770);
    EXPECT_EQ(service.txt, (TxtRecord{{"flags", "503"}}));
    EXPECT_EQ(service.interface, network.host("phone")->interfaceIndex("zplk0"));
    const NetworkInterface lan = network.host("phone")->interfaces().at(1);
    EXPECT_TRUE(connect({}, {lan.addresses.front(), service.port}).ended) << "it listens on the peer-to-peer link only";
    EXPECT_EQ(information.back().at("WirelessEnabled"), true);

    world.advance(16s);
    EXPECT_TRUE(isPublished() && isScanning());
    world.advance(5s);
    EXPECT_TRUE(!isPublished() && isScanning());
}

TEST_F(Server, IsPublishedOnceItsLinkIsUp) {
    phone.setPreference("EnableDemoMode", false);
    network.setLinkUp("phone", "zplk0", false);
    startDaemon();
    hear(fromStranger);
    EXPECT_FALSE(isPublished());
    network.setLinkUp("phone", "zplk0", true);
    world.advance(4s);
    EXPECT_TRUE(isPublished());
}

TEST_F(Server, WithANewNameItIsPublishedAnew) {
    startDaemon();
    ASSERT_TRUE(isPublished());
    phone.setFact(facts::deviceName, "Kitchen");
    EXPECT_FALSE(isPublished());
    world.advance(1s);
    EXPECT_TRUE(isPublished());
}

TEST_F(Server, MayServeOnAllInterfacesAndForAsLongAsTheUserLooksForOthers) {
    for (const auto key : {"RegisterAllInterfaces", "ShowMeInTunnelhop"}) phone.setPreference(key, true);
    phone.setPreference("EnableDemoMode", false);
    startDaemon();
    EXPECT_TRUE(isScanning() && !isPublished());

    daemon->run([] { SDServerBrowser::sharedBrowser()->startFlicketBrowsing("local", {}, "session"); });
    world.advance(1s);
    ASSERT_TRUE(isPublished());
    EXPECT_EQ(discovery.published().front().interface, allInterfaces);
    Sender& sender = connect({}, {network.host("phone")->interfaces().at(1).addresses.front(), kFlicketPort});
    EXPECT_FALSE(sender.ended);
    sender.hangUp();
    world.advance(60s);
    EXPECT_TRUE(isPublished());

    daemon->run([] { SDServerBrowser::sharedBrowser()->stopFlicketBrowsing("local"); });
    world.advance(1s);
    EXPECT_TRUE(isScanning() && !isPublished());
}

TEST_F(Server, StartsBehindAStatusOperation) {
    startDaemon();
    daemon->run([&] { listener->stop(); });
    runOperation(kSFOperationKindStatus);
    daemon->run([&] { listener->start(); });
    world.advance(1900ms);
    EXPECT_FALSE(isPublished());
    world.advance(200ms);
    EXPECT_TRUE(isPublished());
}

TEST_F(Server, ReportsThatItCannotServeAndTriesAgainWithTheNextAccount) {
    const auto agent = std::make_shared<FakeAccountAgent>();
    agent->identity = identityOf("me@example.com");
    agent->identity->chain = identityOf("somebody.else@example.com").chain;
    phone.publishInEachProgram<AccountIdentityProvider>(agent);
    signIn("me@example.com");
    startDaemon();
    EXPECT_FALSE(isPublished());
    EXPECT_EQ(listenerErrors.size(), 1u);

    agent->identity = identityOf("other@example.com");
    signIn("other@example.com");
    EXPECT_TRUE(isPublished());
}

// A device that always serves, as a user's own does, has no sender's call to begin anew with.
TEST_F(Server, WhateverKeepsItFromServingIsTriedAgain) {
    network.setOutOfPorts("phone", true);
    startDaemon();
    world.advance(1min);
    EXPECT_FALSE(isPublished());
    network.setOutOfPorts("phone", false);
    world.advance(20s);
    ASSERT_TRUE(isPublished()) << "it could not listen";

    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    world.advance(5min);
    EXPECT_FALSE(isPublished());
    phoneDiscovery->fail({});
    world.advance(1min);
    EXPECT_TRUE(isPublished()) << "it could not announce itself";
}

TEST_F(Server, AnOpenConnectionHoldsOffTheTimers) {
    phone.setPreference("EnableDemoMode", false);
    phone.setPreference("DisableZPLK", true);
    startDaemon();
    hear(fromStranger);
    Sender& sender = connect();
    sender.write(message("/Ask", askFor({"a.txt"})));
    world.advance(60s);
    EXPECT_TRUE(isPublished() && !isScanning());

    sender.hangUp();
    world.advance(17s);
    EXPECT_TRUE(isPublished() && isScanning());
    world.advance(2s);
    EXPECT_FALSE(isPublished());
}

TEST_F(Server, InContactsOnlyModeOnlyAContactWakesIt) {
    phone.setPreference("EnableDemoMode", false);
    signIn("me@example.com");
    saveContact({.identifier = "1", .emailAddresses = {"ada@example.com"}});
    startDaemon(kSFOperationDiscoverableModeContactsOnly);
    hear(fromStranger);
    EXPECT_TRUE(isScanning() && !isPublished());
    hear(generateDataFromEmails({"ada@example.com"}));
    EXPECT_TRUE(isPublished());
}

TEST_F(Server, AFloodOfAdvertisementsIsNotRemembered) {
    phone.setPreference("EnableDemoMode", false);
    signIn("me@example.com");
    startDaemon(kSFOperationDiscoverableModeContactsOnly);
    for (int number = 0; number < 300; ++number) {
        Bytes advertisement = fromStranger;
        appendBigEndian(advertisement, number, 2);
        hear(advertisement);
    }
    const std::string state = daemon->run([&] { return listener->description(); });
    EXPECT_NE(state.find("\nDiscovered hashes count:             256\n"), state.npos) << state;
}

TEST_F(Server, InDemoModeItServesForAsLongAsTheDeviceCanBeFound) {
    startDaemon(kSFOperationDiscoverableModeOff);
    EXPECT_FALSE(isPublished() || isScanning());
    setMode(kSFOperationDiscoverableModeEveryone);
    connect().write(request("/Discover", ""));
    world.advance(60s);
    EXPECT_TRUE(isPublished());
    EXPECT_EQ(phone.log->count("Flicket server enabled on port"), 1);

    phone.setFact(facts::screenOn, false);
    EXPECT_TRUE(!isPublished() && connect().ended);
    phone.setFact(facts::screenOn, true);
    world.advance(900ms);
    EXPECT_FALSE(isPublished()) << "browsers must notice that it was gone";
    world.advance(200ms);
    EXPECT_TRUE(isPublished() && !connect().ended);
    setMode(kSFOperationDiscoverableModeOff);
    EXPECT_TRUE(!isPublished() && connect().ended);
}

TEST_F(Server, ItOffersToTakePassesWithAWalletAndAnUnmanagedAccount) {
    phone.publishInEachProgram<AppRegistry>(
        std::make_shared<AppRegistry>(std::vector<AppRecord>{{"com.velmar.Ticketra"}}));
    startDaemon();
    EXPECT_EQ(discovery.published().at(0).txt.at("flags"), "503");
    phone.setFact(facts::accountManaged, true);
    signIn("pupil@example.com");
    world.advance(1s);
    EXPECT_EQ(discovery.published().at(0).txt.at("flags"), "487");
}

TEST_F(Server, ItWaitsForTheFirstUnlock) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    startDaemon();
    EXPECT_FALSE(isPublished());
    phone.setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_TRUE(isPublished());
}

TEST_F(Server, WhenItsPortIsTakenItPublishesAnother) {
    TestProgram& other = phone.client();
    other.keep(
        other.run([] { return *Network::current()->listen(8770, "", Program::current().mainQueue, [](auto) {}); }));
    startDaemon();
    ASSERT_TRUE(isPublished());
    Sender& sender = connect({}, {"phone", discovery.published().front().port});
    sender.write(request("/Discover", ""));
    EXPECT_EQ(sender.statuses(), "200 end");
    EXPECT_TRUE(listenerErrors.empty());
}

TEST_F(Server, ANameConflictBringsANewNameAndOtherFailuresNineRetries) {
    startDaemon();
    const std::string name = discovery.published().front().service.name;
    phoneDiscovery->fail(discoveryError::make(discoveryError::nameConflict));
    phoneDiscovery->fail({});
    world.advance(1100ms);
    ASSERT_TRUE(isPublished());
    EXPECT_NE(discovery.published().front().service.name, name);

    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    world.advance(7s);
    EXPECT_EQ(phone.log->count("Hallonet advertise failed"), 3);
    phoneDiscovery->fail({});
    world.advance(3s);
    EXPECT_TRUE(isPublished());

    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    world.advance(60s);
    EXPECT_EQ(phone.log->count("Hallonet advertise failed"), 3 + 10);
    EXPECT_EQ(phone.log->count("Giving up trying to advertise with Hallonet"), 1);
}

TEST_F(Server, OneServesAtATimeAndAnotherTakesOver) {
    startDaemon();
    const Client& second = runOperation(kSFOperationKindListener);
    EXPECT_EQ(discovery.published().size(), 1u);
    EXPECT_TRUE(second.events.empty());

    daemon->run([&] { listener->stop(); });
    world.advance(1s);
    connect();
    EXPECT_EQ(second.events.back().first, kSFOperationEventNewOperation);
}

TEST_F(Server, TheFileManagerIsToldOfConnectionsButNeverServes) {
    startDaemon();
    const Client& fileManager = runOperation(kSFOperationKindListener, {}, "com.velmar.filewell");
    EXPECT_EQ(fileManager.events.back().second.at("ReceiverComputerName"), "Sofa");
    Sender& sender = connect();
    EXPECT_EQ(fileManager.events.back().first, kSFOperationEventNewOperation);
    EXPECT_TRUE(transfers.empty());

    // It shows the sender among the connected people for a moment before it is asked about him.
    const Dictionary incoming = fileManager.events.back().second;
    const Client& receiver = runOperation(kSFOperationKindReceiver, incoming);
    daemon->run([&] { receiver.operation->resume(); });
    sender.stream->write(toBytes(message("/Ask", askFor({"a.txt"}))));
    world.advance(200ms);
    EXPECT_TRUE(receiver.events.empty());
    EXPECT_EQ(daemon->run([] { return SDConnectedBrowser::sharedBrowser()->flicketNodes().size(); }), 1u);
    world.advance(200ms);
    EXPECT_EQ(receiver.events.back().first, kSFOperationEventAskUser);
    daemon->run([&] { receiver.operation->invalidate(); });
    world.advance(1min);
    EXPECT_EQ(daemon->run([] { return SDConnectedBrowser::sharedBrowser()->flicketNodes().size(); }), 0u);

    daemon->run([&] { listener->stop(); });
    phone.setFact(facts::screenOn, false);
    phone.setFact(facts::screenOn, true);
    EXPECT_FALSE(isPublished());
}

}  // namespace
