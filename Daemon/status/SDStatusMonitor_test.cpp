#include <algorithm>

#include "Daemon/status/Preferences.h"
#include "Daemon/status/TestMonitor.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/OperationKeys.h"

namespace {

using Monitor = SDStatusMonitor;
struct Status : TestMonitor {};

TEST_F(Status, ASwitchIsABooleanOrATextAndAnythingElseLeavesItsDefault) {
    const struct {
        Value stored;
        bool onByDefault, offByDefault;
    } cases[] = {{true, true, true},    {false, false, false}, {"1", true, true}, {"0", false, false},
                 {"yes", false, false}, {1, true, false},      {0, true, false},  {{}, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored.description());
        for (const char* key : {"EnableBlockZip", "ShowThisComputer"}) phone.setPreference(key, c.stored);
        EXPECT_EQ(ask(&Monitor::enableBlockZip), c.onByDefault);
        EXPECT_EQ(ask(&Monitor::showThisComputer), c.offByDefault);
    }
    phone.setPreference("EnableBlockZip", true);
    phone.setManagedPreference(sharingPreferencesDomain, "EnableBlockZip", false);
    EXPECT_NE(ask(&Monitor::stateDescription).find("\nEnableBlockZip: no\n"), std::string::npos);
}

TEST_F(Status, SomeSwitchesAreReadOnceAndOneNeedsAnInternalBuild) {
    const auto readOnce = [](Monitor& monitor) { return monitor.browseAllInterfaces() && disableZPLK(); };
    for (const char* key : {"EnableDemoMode", "DisableZPLK", "BypassLTKeyAbort"}) phone.setPreference(key, true);
    EXPECT_TRUE(ask(readOnce));
    for (const char* key : {"EnableDemoMode", "DisableZPLK"}) phone.setPreference(key, false);
    EXPECT_TRUE(ask(readOnce));

    EXPECT_FALSE(ask(&Monitor::bypassLTKeyAbort));
    phone.setFact(facts::internalBuild, true);
    EXPECT_TRUE(ask(&Monitor::bypassLTKeyAbort));
}

TEST_F(Status, TheFirstUnlockIsAnnouncedOnceAndOutlivesTheDaemon) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    EXPECT_FALSE(ask(&Monitor::deviceWasUnlockedOnce));

    phone.setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_EQ(takePosted(), (Texts{"KeyBagFirstUnlock", "KeyBagLockStatusChanged"}));
    EXPECT_TRUE(ask(&Monitor::deviceKeyBagUnlocked));

    phone.setFact(facts::lockState, facts::bagDisabled);
    EXPECT_EQ(takePosted(), Texts{"KeyBagLockStatusChanged"});
    daemon().restart();
    EXPECT_TRUE(ask(&Monitor::deviceWasUnlockedOnce));
    EXPECT_FALSE(ask(&Monitor::deviceKeyBagUnlocked));
    EXPECT_EQ(takePosted(), Texts{});
    EXPECT_EQ(phone.log->count("First unlock"), 1);
}

TEST_F(Status, AnUnlockThatIsOverBeforeItIsNoticedStillCounts) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    ask([](Monitor&) {
        for (const auto state : {facts::bagUnlocked, facts::bagLocked}) *Facts().set(facts::lockState, state);
    });
    EXPECT_EQ(takePosted(), (Texts{"KeyBagFirstUnlock", "KeyBagLockStatusChanged"}));
}

TEST_F(Status, EachChangeOfTheDeviceHasItsNotification) {
    const struct {
        const FactInfo& fact;
        Value value;
        Texts posted;
    } cases[] = {
        {facts::uiLocked, true, {"UILockStatusChanged"}},
        {facts::screenOn, false, {"ScreenStateChanged"}},
        {facts::screenOn, false, {}},
        {facts::asleep, true, {"SystemWillSleep"}},
        {facts::asleep, false, {"SystemHasPoweredOn"}},
        {facts::wifi, false, {"WirelessPowerChanged"}},
        {facts::bluetooth, false, {"BluetoothPowerChanged"}},
        {facts::carSession, "wireless", {"WirelessAutoriaChanged"}},
        {facts::zplkState, Dictionary{{"ZPLK_INFO", Dictionary{}}}, {"FlicketLinkStateChanged"}},
        {facts::simStatus, "ready", {"SIMStateChanged"}},
        {facts::hotspotAllowed, false, {"PersonalHotspotAllowedChanged"}},
        {facts::deviceName, "Ada", {"ComputerNameChanged", "MulticastDNSChanged"}},
        {facts::multicastName, "ada", {"MulticastDNSChanged"}},
        {facts::displayLayout, Array{"lock-screen", "unheard-of", "com.velmar.camera"}, {"SystemUIChanged"}},
        {facts::displayLayout, Array{"com.velmar.camera", "lock-screen"}, {}},
    };
    takePosted();
    for (const auto& c : cases) {
        phone.setFact(c.fact, c.value);
        EXPECT_EQ(takePosted(), c.posted) << c.fact.name;
    }
    EXPECT_EQ(ask(&Monitor::systemUIFlags), 0x10002u);

    ask(&Monitor::setWirelessEnabled, true);
    EXPECT_EQ(takePosted(), Texts{"WirelessPowerChanged"});
}

TEST_F(Status, ALanguageChangeEndsTheDaemonOnceNoReasonStands) {
    for (const char* reason : {"pairing", "pairing", "unlock"}) ask(&Monitor::addPreventExitForLocaleReason, reason);
    phone.setFact(facts::language, "de");
    for (const char* reason : {"pairing", "never added"}) ask(&Monitor::removePreventExitForLocaleReason, reason);
    EXPECT_TRUE(daemon().running());
    ask(&Monitor::removePreventExitForLocaleReason, "unlock");
    world.settle();
    EXPECT_EQ(daemon().exitStatuses(), std::vector{0});

    takePosted();
    phone.setFact(facts::language, "fr");
    EXPECT_EQ(daemon().exitStatuses(), (std::vector{0, 0}));
}

TEST_F(Status, TheCellularNetworkTypeFollowsTheTelephonyStatus) {
    const std::pair<Dictionary, unsigned> cases[] = {
        {{{"Indicator", 1}, {"RadioTechnology", 3}}, 1},
        {{{"Indicator", 1}, {"RadioTechnology", 6}}, 2},
        {{{"Indicator", 2}}, 3},
        {{{"Indicator", 5}}, 4},
        {{{"Indicator", 3}, {"IndicatorOverride", 7}}, 6},
        {{{"Indicator", 7}, {"LTEShownAs4G", true}}, 6},
        {{{"Indicator", 7}}, 7},
        {{{"Indicator", 6}}, 0},
    };
    for (auto [status, type] : cases) {
        status["SignalStrength"] = 3;
        phone.setFact(facts::cellularStatus, status);
        EXPECT_EQ(ask(&Monitor::networkType), type);
        EXPECT_EQ(ask(&Monitor::signalStrength), type == 0 ? 0 : 3);
    }
}

TEST_F(Status, APeerOfTheLinkIsFoundByAPartOfItsServiceName) {
    const Dictionary peer{{"STATION_ZPLK_SERVICES", Array{"other", "a1b2._flicket._tcp"}}};
    phone.setFact(facts::zplkState, Dictionary{{"ZPLK_PEERS", Array{"nonsense", Dictionary{}, peer}}});
    EXPECT_EQ(ask(&Monitor::zplkInfoForPeerWithServiceName, "a1b2"), peer);
    EXPECT_EQ(ask(&Monitor::zplkInfoForPeerWithServiceName, "ffff"), std::nullopt);
}

TEST_F(Status, TheDiscoverableModeYieldsToTheDeviceAndComesBack) {
    const struct {
        const FactInfo& fact;
        Value value;
        std::string_view ofContactsOnly, ofEveryone;
    } cases[] = {
        {facts::beamingAllowed, false, "Disabled", "Disabled"},
        {facts::receivingAllowed, false, "Off", "Off"},
        {facts::wifi, false, "Off", "Off"},
        {facts::bluetooth, false, "Off", "Off"},
        {facts::carSession, "wireless", "Off", "Off"},
        {facts::carSession, "wired", "ContactsOnly", "Everyone"},
        {facts::eduMode, true, "Off", "Everyone"},
        {facts::accountName, "", "Off", "Everyone"},
    };
    signIn(Account{"ada"});
    EXPECT_EQ(ask(&Monitor::discoverableLevel), 1);  // nothing is stored

    for (const auto stored : {kSFOperationDiscoverableModeContactsOnly, kSFOperationDiscoverableModeEveryone}) {
        ask(&Monitor::setDiscoverableMode, stored);
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(stored) + " " + std::string(c.fact.name));
            const auto expected = stored == kSFOperationDiscoverableModeEveryone ? c.ofEveryone : c.ofContactsOnly;
            const Value before = Facts(phone.device).value(c.fact);
            takePosted();
            phone.setFact(c.fact, c.value);
            EXPECT_EQ(ask(&Monitor::discoverableMode), expected);
            EXPECT_EQ(std::ranges::count(takePosted(), "DiscoverableModeChanged"), expected != stored);
            phone.setFact(c.fact, before);
            EXPECT_EQ(ask(&Monitor::discoverableMode), stored);
        }
    }
    daemon().restart();
    EXPECT_EQ(ask(&Monitor::discoverableLevel), 2);
    ask(&Monitor::setDiscoverableMode, "nonsense");
    EXPECT_EQ(ask(&Monitor::discoverableMode), "Off");
}

TEST_F(Status, TheDiscoverableModeAsksProvidersThatReadTheMonitor) {
    struct Hotspot : HotspotProvider {
        bool inUse = true;
        bool hotspotInUse() override { return !SDStatusMonitor::sharedMonitor()->filewellFlicketEnabled() && inUse; }
        void disableTethering() override { inUse = false; }
    };
    const auto hotspot = std::make_shared<Hotspot>();
    const auto post = [](Monitor&, std::string_view name) { NotificationCenter::current()->post(name); };
    signIn(Account{"ada"});
    ask([&](Monitor&) { publishProvider<HotspotProvider>(hotspot); });
    EXPECT_EQ(ask(&Monitor::discoverableMode), "Off");

    hotspot->inUse = false;
    ask(post, kStatusHotspotQTSStateChanged);
    EXPECT_EQ(ask(&Monitor::discoverableMode), "ContactsOnly");

    agent->state = SFVelmarIDAccountState::certificateExpired;
    ask(post, SFVelmarIDIdentityDidChangeNotification);
    EXPECT_EQ(ask(&Monitor::discoverableMode), "Off");
}

TEST_F(Status, TransactionsAreCountedAndNeverGoBelowNone) {
    const std::pair<bool, std::size_t> steps[] = {{false, 0}, {true, 1}, {true, 0}, {false, 0}, {false, 1}, {false, 0}};
    for (const auto& [begins, notifications] : steps) {
        ask(begins ? &Monitor::flicketTransactionBegin : &Monitor::flicketTransactionEnd);
        EXPECT_EQ(takePosted(), Texts(notifications, "LegacyModeSettableChanged"));
    }
}

TEST_F(Status, TheFileManagersServerIsHeldWeaklyAndMaySignOffLate) {
    auto server = std::make_shared<int>();
    for (int time = 0; time < 2; ++time) ask(&Monitor::setFilewellServer, server);
    EXPECT_EQ(takePosted(), Texts{"FilewellFlicketChanged"});
    EXPECT_TRUE(ask(&Monitor::filewellFlicketEnabled));

    server.reset();
    EXPECT_FALSE(ask(&Monitor::filewellFlicketEnabled));
    ask(&Monitor::setFilewellServer, nullptr);
    EXPECT_EQ(takePosted(), Texts{"FilewellFlicketChanged"});
}

TEST_F(Status, TheWatchsStatesAreAnnouncedButKeptByTheirProvider) {
    struct Watch : PairedWatchProvider {
        std::int32_t lockState() override { return 1; }
        WristState wristState() override { return WristState::off; }
    };
    ask(&Monitor::updatePairedWatchLockState, 0);
    ask(&Monitor::updatePairedWatchWristState, WristState::on);
    EXPECT_EQ(takePosted(), (Texts{"PairedWatchLockStateChanged", "PairedWatchWristStateChanged"}));
    EXPECT_EQ(ask(&Monitor::pairedWatchLockState), unknownWatchLockState);
    EXPECT_EQ(ask(&Monitor::pairedWatchWristState), WristState::unknown);

    ask([](Monitor&) { publishProvider<PairedWatchProvider>(std::make_shared<Watch>()); });
    EXPECT_EQ(ask(&Monitor::pairedWatchLockState), 1);
    EXPECT_EQ(ask(&Monitor::pairedWatchWristState), WristState::off);
}

}  // namespace
