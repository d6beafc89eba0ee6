#include <gtest/gtest.h>

#include "Daemon/core/TestConveyd.h"
#include "Daemon/kinhop/KinhopRows.h"
#include "Daemon/kinhop/hotspot/HotspotMessages.h"
#include "Daemon/kinhop/hotspot/HotspotRows.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/power/PowerFacts.h"
#include "platform/qdn/QDNService.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Archive.h"
#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/WiFiFacts.h"
#include "tests/handover/HandoverWorld.h"

namespace {

struct Hotspot : testing::Test, HandoverWorld {
    Hotspot() { giveConnection(phone); }

    bool phoneAnswers() const { return !ether.advertisements(bluetooth::Kind::tetheringSource).empty(); }
    bool anybodyAsks() const { return !ether.advertisements(bluetooth::Kind::tetheringTarget).empty(); }
    Error leave(TestDevice& device) {
        return control(device, [](WiFiControl& wifi, auto done) { wifi.leave(done); });
    }
    std::vector<int> failuresCounted() const {
        std::vector<int> types;
        for (const Dictionary& event : RecordedMetrics(desk.folder).lines(metrics::dashboardFile))
            if (event.contains("errorType")) types.push_back(event.get("errorType", 0));
        return types;
    }
    void join(BrowsingApp& app) {
        const auto answer = app.join(phone);
        world.advance(1s);
        ASSERT_EQ(*answer, Texts{"joined"});
    }

    TestDevice &phone = addConveyd("Phone"), &desk = addConveyd("Desk");
};

TEST(ADeviceWithoutAnAccount, ConnectsToTheNeighbourhoodOnlyForItsAccessPoint) {
    HandoverWorld hood;
    TestDevice& phone = hood.world.addDevice();  // without courierd, which has a line of its own at its start
    phone.publishInEachProgram<Ether>(hood.ether.entrance());
    installConveyd(phone, {addKinhopRows, addHotspotRows});
    hood.giveConnection(phone);
    hood.world.advance(1min);
    EXPECT_FALSE(exists(hood.ether.stateFolder));
    hood.setSwitch(phone, true);
    hood.world.advance(2s);
    EXPECT_TRUE(exists(hood.ether.stateFolder));
}

TEST_F(Hotspot, IsFoundJoinedAndTurnedOffAgain) {
    phone.setFact(facts::batteryLevel, 29);
    phone.setFact(facts::wifi, false);
    BrowsingApp app(desk), stranger(addConveyd("Stranger", "sam"));
    ASSERT_EQ(app.lists->size(), 1u);
    EXPECT_EQ(app.lists->at(0),
              (std::vector<SFRemoteHotspotDevice>{{"Phone", bluetoothIDOf(phone).text(), 0x03'07'00'1D'00'01}}));
    EXPECT_TRUE(stranger.lists->empty());

    join(app);
    world.advance(10min);
    EXPECT_EQ(app.lists->size(), 1u);
    EXPECT_TRUE(phoneAnswers());
    EXPECT_EQ(wifiStatus(desk).network, "Phone");
    EXPECT_EQ(wifiStatus(phone).hosts, 1);
    EXPECT_TRUE(conveydOf(phone).run([] { return SDStatusMonitor::sharedMonitor()->wirelessAccessPoint(); }));

    app.program.kill();
    EXPECT_FALSE(leave(desk));
    EXPECT_EQ(leave(desk).code, posix::notConnected);
    world.advance(31s);
    EXPECT_FALSE(phoneAnswers() || anybodyAsks() || assertionsOf(phone));
    world.advance(58s);
    EXPECT_TRUE(wifiStatus(phone).hotspotUp);
    world.advance(2s);
    EXPECT_FALSE(wifiStatus(phone).hotspotUp || wifiStatus(phone).hotspotSwitch);
}

TEST_F(Hotspot, ASwitchThatTheUserSetStaysOnAndFriendsJoinWithThePassword) {
    TestDevice& guest = addConveyd("Guest", "");
    const auto joinWith = [&](const char* name, const char* password) {
        return control(guest,
                       [&](WiFiControl& wifi, auto done) { wifi.join(name, *WPAHashPSK(name, password), done); });
    };
    EXPECT_EQ(setSwitch(guest, true).code, posix::notSupported);
    EXPECT_FALSE(control(phone, [](WiFiControl& wifi, auto done) { wifi.setHotspotPassword("open sesame", done); }));
    EXPECT_FALSE(setSwitch(phone, true));
    EXPECT_EQ(joinWith("Phone", "open barley").code, posix::accessDenied);
    EXPECT_EQ(joinWith("Cafe", "open sesame").code, posix::networkUnreachable);
    {
        const testDisk::Trouble passing(phone.folder, testDisk::Trouble::unreadable);
        EXPECT_EQ(joinWith("Phone", "open sesame").code, posix::connectionReset) << "its key is not wrong";
    }
    EXPECT_FALSE(joinWith("Phone", "open sesame"));
    BrowsingApp app(desk);
    EXPECT_EQ(*app.join(phone), Texts{"joined"});
    EXPECT_EQ(wifiStatus(phone).hosts, 2);

    leave(guest), leave(desk);
    world.advance(10min);
    EXPECT_TRUE(wifiStatus(phone).hotspotSwitch && !wifiStatus(phone).hotspotUp);

    Error refusal;
    TestProgram& unentitled = phone.client();
    unentitled.run([&] {
        unentitled.keep(connectToWiFiControl(SFMainQueue()))->hotspotPassword([&](auto, Error error) {
            refusal = error;
        });
    });
    world.settle();
    EXPECT_TRUE(refusal);
}

TEST_F(Hotspot, TheUserCanTakeOverASwitchThatARequestHasTurnedOn) {
    BrowsingApp app(desk);
    for (const bool takesOver : {true, false}) {
        join(app);
        if (takesOver) {
            EXPECT_FALSE(setSwitch(phone, true));
        }
        leave(desk);
        world.advance(10min);
        EXPECT_EQ(wifiStatus(phone).hotspotSwitch, takesOver);
        setSwitch(phone, false);
    }
}

TEST_F(Hotspot, ASourceTellsOfTwoDevicesWithTheTargetsBluetoothIdentifier) {
    addConveyd("Twin").setFact(facts::bluetoothID, bluetoothIDOf(desk).text());
    BrowsingApp app(desk);
    EXPECT_TRUE(app.lists->at(0).at(0).hasDuplicates());
}

TEST_F(Hotspot, BothSidesHearWhenAJoinEnds) {
    const std::pair<const char*, Task> ends[] = {
        {"cut", [&] { cut(phone, desk, ether::ServiceID::wifi), joinAll(); }},
        {"the host's Wi-Fi", [&] { desk.setFact(facts::wifi, false), desk.setFact(facts::wifi, true); }},
        {"the phone's Wi-Fi", [&] { phone.setFact(facts::wifi, false); }},
        {"airplane mode", [&] { phone.setFact(facts::airplaneMode, true), phone.setFact(facts::airplaneMode, false); }},
        {"cellular data", [&] { phone.setFact(facts::cellularData, false), phone.setFact(facts::cellularData, true); }},
        {"management",
         [&] { phone.setFact(facts::hotspotAllowed, false), phone.setFact(facts::hotspotAllowed, true); }},
        {"the switch", [&] { setSwitch(phone, false); }},
        {"beaming",
         [&] { conveydOf(phone).run([] { Program::current().find<HotspotProvider>()->disableTethering(); }); }},
        {"the host's daemon", [&] { conveydOf(desk).restart(); }},
        {"the phone's daemon", [&] { conveydOf(phone).restart(); }},
        {"the neighbourhood", [&] { ether.kill(); }},
    };
    BrowsingApp app(desk);
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        join(app);
        end();
        world.settle();
        EXPECT_EQ(wifiStatus(desk).network, "");
        EXPECT_EQ(wifiStatus(phone).hosts, 0);
        world.advance(100s);
        EXPECT_FALSE(wifiStatus(phone).hotspotSwitch);
    }
}

TEST_F(Hotspot, AJoinThatEndsOnAFullDiskIsForgottenOnceThereIsRoom) {
    BrowsingApp app(desk);
    join(app);
    {
        const testDisk::Trouble full(desk.folder);
        setSwitch(phone, false);
        world.advance(1min);
    }
    desk.setFact(facts::batteryLevel, 29);  // or any other
    EXPECT_EQ(wifiStatus(desk).network, "");
}

TEST_F(Hotspot, AnEarlierBringUpDoesNotEndTheNext) {
    BrowsingApp app(desk);
    join(app);
    world.advance(2500ms);
    setSwitch(phone, false);
    join(app);
    leave(desk);
    world.advance(100s);
    EXPECT_FALSE(wifiStatus(phone).hotspotSwitch);
}

TEST_F(Hotspot, OnlyASourceThatCanShareAnswers) {
    const std::pair<const FactInfo*, Value> obstacles[] = {{&facts::airplaneMode, true},
                                                           {&facts::cellularData, false},
                                                           {&facts::simStatus, "locked"},
                                                           {&facts::hotspotAllowed, false},
                                                           {&facts::bluetooth, false}};
    BrowsingApp app(desk);
    for (const auto& [fact, value] : obstacles) {
        SCOPED_TRACE(fact->name);
        const Value before = Facts(phone.device).value(*fact);
        ASSERT_TRUE(phoneAnswers());
        phone.setFact(*fact, value);
        EXPECT_FALSE(phoneAnswers());
        if (fact != &facts::bluetooth) {
            EXPECT_EQ(*app.join(phone), Texts{"POSIX 45 (Tethering is not supported)"});
        }
        phone.setFact(*fact, before);
    }
    app.program.kill();
    world.advance(31s);
    phone.setFact(facts::quickPanel, true);
    EXPECT_TRUE(BrowsingApp(desk).lists->empty());
}

TEST_F(Hotspot, TheListFollowsTheNewestClientAndTheFirstSource) {
    TestDevice& laptop = addConveyd("Laptop", "sam");
    BrowsingApp early(laptop);
    giveConnection(addConveyd("Sam's phone", "sam"));
    EXPECT_EQ(early.lists->size(), 1u);

    BrowsingApp second(laptop);
    EXPECT_EQ(*second.lists, *early.lists);
    early.program.kill();
    EXPECT_TRUE(anybodyAsks());
    for (const auto name : {SFWiFiPasswordSharingAdvertisingBegan, SFWiFiPasswordSharingAdvertisingEnded}) {
        conveydOf(laptop).run([&] { NotificationCenter::current()->post(name); });
        world.settle();
        EXPECT_EQ(anybodyAsks(), name == SFWiFiPasswordSharingAdvertisingEnded);
    }
    const std::size_t scanners = ether.scannerCount();
    for (const char* identifier : {"", "000417-sam"}) {
        laptop.setFact(facts::accountAltQSID, identifier);
        EXPECT_EQ(anybodyAsks(), *identifier != 0);
    }
    EXPECT_EQ(ether.scannerCount(), scanners);
    second.program.kill();
    EXPECT_FALSE(anybodyAsks());
}

TEST_F(Hotspot, ASourceThatBrowsesAtTheTurnOfTheDayIsStillFound) {
    giveConnection(desk);
    BrowsingApp(desk).program.kill();
    world.advance(1min);
    const int days = phone.log->count("Set velmar ID hash");
    world.advanceUntil([&] { return phone.log->count("Set velmar ID hash") > days; }, 25h);
    world.advance(24h - 20s);  // past the next turn, and before its timer
    BrowsingApp(phone).program.kill();
    world.advance(1min);
    EXPECT_EQ(BrowsingApp(desk).lists->size(), 1u);
}

TEST_F(Hotspot, RequestsFailInPlainWays) {
    BrowsingApp app(desk);
    EXPECT_EQ(*app.join(""), Texts{"POSIX 94 (No peer for device requested)"});
    EXPECT_EQ(*app.join("nonsense"), Texts{"POSIX 50 (Could not send QDN message)"});
    EXPECT_EQ(*app.join(Uuid().text()), Texts{"POSIX 51 (No device for identifier)"});

    phone.setFact(facts::hotspotFails, true);
    phone.setPreference("EnableSoftAPWhirlcap", true);
    const auto replaced = app.join(phone), neverUp = app.join(phone);
    EXPECT_EQ(replaced->size(), 1u);
    world.advance(7900ms);
    EXPECT_EQ(*neverUp, Texts{});
    world.advance(200ms);
    EXPECT_EQ(*neverUp, Texts{"POSIX 50 (Could not bring up Personal Hotspot WiFi network)"});
    EXPECT_FALSE(wifiStatus(phone).hotspotSwitch);
    const Path trace = std::filesystem::directory_iterator(phone.device.runFolder() / "tmp")->path();
    EXPECT_EQ(std::filesystem::status(trace).permissions(), std::filesystem::perms(0600));
    EXPECT_NE(asText(*readFile(trace)).find("Access point fails"), std::string::npos);

    // A request that has arrived and times out, and then one whose send fails: each is counted once.
    const auto hold = conveydOf(phone).run(QDNService::holdDelivery);
    for (int round = 0; round < 2; ++round) {
        const auto unanswered = app.join(phone);
        world.advance(30s);
        EXPECT_EQ(*unanswered, Texts{"POSIX 60 (Retrieving credentials timed out)"});
        cut(phone, desk);
    }
    EXPECT_EQ(failuresCounted(), (std::vector{3, 3, 6, 5, 4}));

    desk.setFact(facts::bluetooth, false);
    EXPECT_EQ(*app.join(phone), Texts{"POSIX 104 (Tethering communication state is not on)"});
}

TEST_F(Hotspot, MalformedAnswersAreErrors) {
    const auto credentials = [](Value password, Value channel) {
        return archivedData(Dictionary{{"HotspotCredentialName", "Phone"},
                                       {"HotspotCredentialPassword", password},
                                       {"HotspotCredentialChannel", channel},
                                       {"HotspotCredentialError", "text"}});
    };
    const Bytes whole = credentials("open sesame", 6);
    const std::pair<Value, std::string> answers[] = {
        {"text", "Could not retrieve credentials"},
        {Bytes(whole.begin(), whole.end() - 3), "Credentials failed to unarchive"},
        {archivedData(Array{1}), "Credentials failed to unarchive"},
        {archivedData(Dictionary{{"x", Archived{"Other"}}}), "Credentials failed to unarchive"},
        {credentials("", 6), "Credentials failed to transfer"},
        {credentials(Bytes(9), 6), "Credentials failed to transfer"},
        {credentials("open sesame", -1), "Credentials failed to transfer"},
    };
    BrowsingApp app(desk);
    const auto hold = conveydOf(phone).run(QDNService::holdDelivery);
    for (const auto& answer : answers) {
        const auto outcome = app.join(phone);
        conveydOf(phone).run([&] {
            for (const Value& type : {Value("1"), Value(2), Value(1)})
                *QDNService(hotspot::topic)
                     .sendMessage({{hotspot::messageTypeKey, type},
                                   {hotspot::credentialDataKey, type == Value(1) ? answer.first : whole}},
                                  {"device:" + idOf(desk)}, 300);
        });
        world.settle();
        EXPECT_EQ(*outcome, Texts{"POSIX 94 (" + answer.second + ")"});
    }

    conveydOf(desk).run([&] {
        for (std::size_t place = 0; place < whole.size(); ++place) {
            EXPECT_FALSE(hotspot::unarchiveCredentials(ByteView(whole).first(place))) << place;
            Bytes mutated = whole;
            mutated[place] ^= 0x81;
            if (const auto root = hotspot::unarchiveCredentials(mutated))
                if (const auto info = hotspot::credentialsIn(*root)) {
                    EXPECT_GT(info->channel, 0) << place;
                }
        }
    });
}

}  // namespace
