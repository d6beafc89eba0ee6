#include "Daemon/flicket/receiver/TestReceiver.h"
#include "Daemon/status/Providers.h"
#include "platform/alerts/UserAlerts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/RecordedMetrics.h"

namespace {

struct Settings : TestReceiver {
    Settings() { phone.publishInEachProgram<UserAlerts>(alerts); }

    void set(Client& client, std::string_view key, Value value) {
        daemon->run([&] { client.operation->setProperty(value, key); });
        world.settle();
    }
    void answer(UserAlert::Answer button) {
        daemon->run([&] { alerts->answer(button); });
        world.settle();
    }
    static const Value& last(const Client& client, std::string_view key) { return client.events.back().second.at(key); }
    bool wifiIsOn() const { return Facts(phone.device).get(facts::wifi); }

    const std::shared_ptr<ScriptedAlerts> alerts = std::make_shared<ScriptedAlerts>();
};

TEST_F(Settings, TheControllerChangesTheModeUnlessSomethingStandsInTheWay) {
    phone.setFact(facts::wifi, false);
    startDaemon(kSFOperationDiscoverableModeOff);
    Client& controller = runOperation(kSFOperationKindController);
    EXPECT_EQ(controller.events.at(0).second, (Dictionary{{"DiscoverableMode", "Off"},
                                                          {"LegacyDevice", false},
                                                          {"LegacyModeEnabled", false},
                                                          {"LegacyModeSettable", false}}));

    set(controller, "DiscoverableMode", "ContactsOnly");
    EXPECT_EQ(alerts->shown.size(), 1u) << "there is no account";
    EXPECT_FALSE(wifiIsOn());

    phone.setFact(facts::carSession, "wireless");
    set(controller, "DiscoverableMode", "Everyone");
    EXPECT_EQ(alerts->shown.size(), 2u);
    phone.setFact(facts::carSession, "none");
    EXPECT_EQ(last(controller, "DiscoverableMode"), "Off");

    set(controller, "DiscoverableMode", "Everyone");
    EXPECT_TRUE(wifiIsOn());
    EXPECT_EQ(last(controller, "DiscoverableMode"), "Everyone");

    set(controller, "Own", 5);
    set(controller, "LegacyModeEnabled", true);
    EXPECT_EQ(last(controller, "LegacyModeEnabled"), false);
    EXPECT_EQ(last(controller, "Own"), 5);
    phone.setFact(facts::carSession, "wireless");
    set(controller, "DiscoverableMode", "Off");
    phone.setFact(facts::carSession, "none");
    EXPECT_EQ(last(controller, "DiscoverableMode"), "Off");
    EXPECT_EQ(alerts->shown.size(), 2u) << "nothing stands in the way of hiding";
}

TEST_F(Settings, TheUserIsAskedAboutTheHotspotAndInSomeRegionsAboutTheRadios) {
    struct Hotspot : HotspotProvider {
        bool hotspotInUse() override { return inUse; }
        void disableTethering() override { inUse = false; }
        bool inUse = true;
    };
    const auto hotspot = std::make_shared<Hotspot>();
    phone.publishInEachProgram<HotspotProvider>(hotspot);
    phone.setFact(facts::fennamoorRegion, true);
    phone.setFact(facts::wifi, false);
    startDaemon(kSFOperationDiscoverableModeOff);
    Client& controller = runOperation(kSFOperationKindController);

    set(controller, "DiscoverableMode", "Everyone");
    set(controller, "DiscoverableMode", "Everyone");
    ASSERT_EQ(alerts->shown.size(), 2u);
    EXPECT_EQ(alerts->shown[0].message, "Flicket needs WLAN. Turn it on?");
    answer(UserAlert::Answer::otherButton);
    answer(UserAlert::Answer::dismissed);
    EXPECT_TRUE(!wifiIsOn() && hotspot->inUse);

    set(controller, "DiscoverableMode", "Everyone");
    ASSERT_EQ(alerts->shown.size(), 4u);
    daemon->run([&] { controller.operation->invalidate(); });
    answer(UserAlert::Answer::defaultButton);
    answer(UserAlert::Answer::defaultButton);
    EXPECT_TRUE(wifiIsOn() && !hotspot->inUse);
}

TEST_F(Settings, TheInformationFollowsTheDeviceAndSwitchesItsRadios) {
    startDaemon();
    Client& client = runOperation(kSFOperationKindInformation);
    EXPECT_EQ(last(client, "WirelessEnabled"), true);
    phone.setFact(facts::deviceName, "Couch");
    EXPECT_EQ(last(client, "ReceiverComputerName"), "Couch");
    set(client, "WirelessEnabled", "a text is no");
    set(client, "BluetoothEnabled", false);
    EXPECT_EQ(last(client, "WirelessEnabled"), false);
    EXPECT_EQ(last(client, "BluetoothEnabled"), false);
}

TEST_F(Settings, TheStatusIsReportedAtEachChangeAndTheLoggerRecordsTheActivity) {
    startDaemon();
    const Client& status = runOperation(kSFOperationKindStatus);
    set(runOperation(kSFOperationKindController), "LegacyModeEnabled", true);
    EXPECT_EQ(status.events.size(), 2u);
    EXPECT_EQ(last(status, "FlicketEnabled"), false);

    runOperation(kSFOperationKindLogger, {{"Protocol", "mail"}, {"SessionID", "s1"}});
    const Dictionary logged = RecordedMetrics(phone.folder).lines(metrics::dashboardFile).back();
    EXPECT_EQ(logged.at("sid"), "s1");
    EXPECT_EQ(logged.at("activityType"), "mail");
}

}  // namespace
