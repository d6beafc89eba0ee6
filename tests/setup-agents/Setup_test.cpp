/*
 * Tests when a phone puts up a setup card for something near it, which card that is, and what
 * withdraws it or lets it come again. Most tests simulate things beside the phone, let sightings
 * come, and take the cards that its home process holds; others send requests or diagnostic words
 * instead. Sightings, gates and timers run on simulated time. What has once been triggered stays
 * used up until the screen has been off or a request re-enables it, so the order of steps inside a
 * test matters.
 */
#include <gmock/gmock.h>

#include "Daemon/setup-agents/SystemNames.h"
#include "Daemon/status/Providers.h"
#include "platform/contacts/ContactStore.h"
#include "platform/kondu/Listener.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/setup-agents/AgentWorld.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFPINPairSession.h"

namespace {

using testing::HasSubstr;
using Texts = std::vector<std::string>;

const std::string speakerCard = "R417SetupMainController", phoneCard = "QuolmSetupMainController",
                  watchCard = "CuffinSetupViewControllerProxy";

struct FakeHotspot final : HotspotProvider {
    bool hotspotInUse() override { return inUse; }
    void disableTethering() override {}
    std::string hotspotName() override { return "IEEE"; }
    std::string hotspotPassword() override { return "password"; }
    bool inUse = false;
};

struct SetupAgent : testing::Test, AgentWorld {
    SetupAgent() {
        // The observer is kept by the app's program so that it outlives this action. Each notice
        // is reduced to its needsSetup flag, with false if that is absent.
        phone.app.run([&] {
            phone.app.keep(DistributedCenter::current()->observe(kSFDeviceSetupNotification, [this](const auto& note) {
                notices.push_back(note.userInfo.get("needsSetup", false));
            }));
        });
    }

    // Taking the cards also empties the slot, so a second call shows what comes up next. Tests
    // that need a card to stay up look at phone.cards() instead.
    Texts cardsAfterSightings() {
        letSightingsCome();
        return phone.takeCards();
    }
    Error reenable(std::uint32_t type) {
        return phone.ask([&](SFClient& client, auto done) { client.setup().reenableProxCardType(type, done); });
    }
    Error retrigger() {
        return phone.ask([](SFClient& client, auto done) { client.setup().retriggerProximitySetup(done); });
    }
    // Checks just that the request was accepted; the URL itself may be opened much later, once no
    // card is up.
    void openSetupURL(const std::string& url) {
        EXPECT_FALSE(phone.ask([&](SFClient& client, auto done) { client.setup().openSetupURL(url, done); }));
    }

    std::vector<bool> notices;
    const std::shared_ptr<FakeHotspot> hotspot = std::make_shared<FakeHotspot>();
    // Has to be declared after hotspot, which its row reads through this, and before log, which is
    // bound to this device.
    AgentDevice& phone = addAgents("Phone", {}, {[this](CoreRegistry&) { publishProvider<HotspotProvider>(hotspot); }});
    MemoryLog& log = *phone.device.log;
};

TEST_F(SetupAgent, ASpeakerGetsOneCardAndTheNextNoneUntilTheScreenWasOff) {
    const SimulatedThing kitchen = simulate(phone, {"speaker", "--name", "Kitchen", "--colour", "5"});
    const SimulatedThing hall = simulate(phone, {"speaker", "--name", "Hall"});
    letSightingsCome();
    EXPECT_EQ(notices, std::vector{true}) << "the second is not looked at while the card is up";
    HeldCard card = phone.takeCard();
    EXPECT_EQ(card.mainController, speakerCard);
    EXPECT_TRUE(Uuid::parse(card.userInfo.get("sessionUUID", "")));
    // The session UUID differs from run to run, so its form is checked and it is then removed; the
    // rest must match exactly, and an unexpected extra key would fail.
    card.userInfo.erase("sessionUUID");
    EXPECT_EQ(card.userInfo, (Dictionary{{"colorCode", 5u},
                                         {"deviceActionType", 11u},
                                         {"deviceIdentifier", kitchen.identifier.text()},
                                         {"name", "Kitchen"},
                                         {"osVersion", 10u},
                                         {"rssi", -45},
                                         {"triggerSecs", 0.0}}));

    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_EQ(log.count("Ignoring proximity R417Setup with another"), 1);
    EXPECT_THAT(stateOf(phone.device), HasSubstr("Discovery: on, 2 needSetup, 2 triggered\n    TRIG SFDevice"));
    // Kitchen stops asking and starts again without getting a card, and Hall disappears. The
    // notices therefore hold two true values, one for each speaker, and then two false ones.
    kitchen.type("done");
    kitchen.type("again");
    hall.program.kill();
    world.advance(11s);
    EXPECT_EQ(notices, (std::vector{true, true, false, false}));
    EXPECT_EQ(phone.takeCards(), Texts{});

    phone.turnScreenOffAndOn();
    // Hall has been killed, so this card is Kitchen's, offered again after the screen was off.
    EXPECT_EQ(cardsAfterSightings(), Texts{speakerCard});
}

TEST_F(SetupAgent, EachThingGetsItsOwnCard) {
    // The action number decides, not the kind of thing alone: the same simulated speaker gets the
    // PIN card with action 6, and none with 24 or with 10 from a stranger. The log lines below
    // tell these last two refusals apart.
    const std::pair<Arguments, Texts> cases[] = {
        {{"tv-box"}, {"TelvaneSetupMainController"}},
        {{"speaker", "--action", "6"}, {"PINPairMainController"}},
        {{"new-phone"}, {phoneCard}},
        {{"home-audio"}, {"QRASetupMainController"}},
        {{"new-watch"}, {watchCard}},
        {{"speaker", "--action", "24", "--name", "Other"}, {}},
        {{"speaker", "--action", "10", "--name", "Stranger"}, {}},
    };
    for (const auto& [thing, cards] : cases) {
        simulate(phone, thing);
        EXPECT_EQ(cardsAfterSightings(), cards) << thing.back();
    }
    EXPECT_EQ(log.count("Ignoring proximity setup for unsupported action 24"), 1);
    EXPECT_EQ(log.count("Ignoring unpaired proximity Repair"), 1);
}

TEST_F(SetupAgent, AGateOnlyHoldsADeviceBackButAProhibitionUsesItUp) {
    struct Case {
        const FactInfo& fact;
        Value value;
        bool comesAfterwards = true;
    };
    const Case cases[] = {
        {facts::activeCalls, 1},
        {facts::uiLocked, true},
        {facts::demoMode, true},
        {facts::lostMode, true},
        {facts::displayLayout, Array{"passcode"}},
        {facts::setupAllowed, false, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.fact.name);
        // Forgets what the round before has triggered; otherwise the next speaker would be held
        // back by the last one's card and not by the fact under test.
        phone.turnScreenOffAndOn();
        phone.device.setFact(c.fact, c.value);
        const SimulatedThing speaker = simulate(phone, {"speaker"});
        EXPECT_EQ(cardsAfterSightings(), Texts{});
        // An empty value takes the fact away again. With a gate such as an active call the waiting
        // speaker now gets its card, but one seen while setup was forbidden stays used up.
        phone.device.setFact(c.fact, {});
        EXPECT_EQ(cardsAfterSightings(), c.comesAfterwards ? Texts{speakerCard} : Texts{});
        speaker.program.kill();
    }

    TestProgram& holder = phone.holdAssertion(kSFAssertionPreventProxCards);
    const SimulatedThing box = simulate(phone, {"tv-box"});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    // The box moves off while the assertion still holds it back, so when the assertion ends,
    // distance is the one thing left that prevents a card. Back at 0.3 it gets one.
    moveThing(box, phone, 1);
    letSightingsCome();
    holder.kill();
    EXPECT_EQ(cardsAfterSightings(), Texts{}) << "it is too far away";
    moveThing(box, phone, 0.3);
    EXPECT_EQ(cardsAfterSightings().size(), 1u);
}

TEST_F(SetupAgent, ACardGoesWhenManagementForbidsWhatItOffers) {
    for (const char* thing : {"tv-box", "new-phone", "new-watch"}) {
        simulate(phone, {thing});
        letSightingsCome();
        // Looks without taking, because the card must still be up when the prohibition arrives;
        // the next check then shows that it was withdrawn.
        EXPECT_EQ(phone.cards().size(), 1u);
        phone.device.setFact(facts::setupAllowed, false);
        EXPECT_EQ(phone.takeCards(), Texts{}) << thing;
        phone.turnScreenOffAndOn();
        EXPECT_EQ(cardsAfterSightings(), Texts{}) << thing;
        phone.device.setFact(facts::setupAllowed, true);
    }
}

TEST_F(SetupAgent, OfTwoThingsThatComeNearAtOnceTheLaterOneWaits) {
    // With the screen off neither speaker is looked at, so both are waiting when it comes on and
    // are found in the same scan.
    phone.device.setFact(facts::screenOn, false);
    simulate(phone, {"speaker", "--name", "Box", "--action", "6"});  // its card first sees which app is in front
    simulate(phone, {"speaker"});
    phone.device.setFact(facts::screenOn, true);
    Texts cards = cardsAfterSightings();
    // One pass yields a single card, and taking it makes room for the other. Which comes first is
    // left open, as the PIN card makes an extra inquiry before it is shown.
    std::ranges::move(cardsAfterSightings(), std::back_inserter(cards));
    EXPECT_THAT(cards, testing::UnorderedElementsAre("PINPairMainController", speakerCard));
}

TEST_F(SetupAgent, OnTheLockScreenOnlyANewPhoneIsOfferedAndOnlyToSomebodyWhoIsThere) {
    phone.device.setFact(facts::uiLocked, true);
    simulate(phone, {"new-phone"});
    simulate(phone, {"new-watch"});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    // A touch is what turns the same lock screen into a user-initiated one. The phone then gets
    // its card, while the watch still gets none, even after that card has been taken.
    EXPECT_TRUE(log.contains("Ignoring proximity for non-user initiated lock screen"));
    *phone.screen.perform([](auto& home, auto done) { home.touch(done); });
    EXPECT_EQ(cardsAfterSightings(), Texts{phoneCard});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
}

TEST_F(SetupAgent, PreferencesFilterAndLimitTheScan) {
    phone.device.setPreference("nearbyAuthTagFilter", Bytes{1, 2});
    // The tag {1} is not the filter's {1, 2}, so the box is passed over. That does not use it up:
    // the same box gets a card as soon as its tag matches.
    TestThing box = addThingBeside(phone, bluetooth::Kind::action, {{"action", 1}, {"setup", true}, {"at", Bytes{1}}});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    box.say({{"action", 1}, {"setup", true}, {"at", Bytes{1, 2}}});
    EXPECT_EQ(cardsAfterSightings().size(), 1u);

    phone.device.setPreference("saScanSeconds", 60);
    phone.turnScreenOffAndOn();
    EXPECT_EQ(cardsAfterSightings().size(), 1u);
    // These 58 s come on top of the time that the sightings took, which together passes the limit
    // of 60 s. Both discovery and its timer are then off until the screen is turned off and on.
    world.advance(58s);
    EXPECT_THAT(stateOf(phone.device), HasSubstr("Discovery: off, 0 needSetup, 0 triggered\nScanTimer: off, 60"));
    phone.turnScreenOffAndOn();
    letSightingsCome();
    // The card is left up on purpose, so that the empty result below means it was withdrawn when
    // the client was disabled.
    EXPECT_EQ(phone.cards().size(), 1u);
    phone.device.setPreference("saClientEnabled", false);
    EXPECT_EQ(cardsAfterSightings(), Texts{}) << "its card goes with it";
}

TEST_F(SetupAgent, WhatMayHaveMendedAFailedSetupOffersItAgain) {
    simulate(phone, {"speaker"});
    EXPECT_EQ(cardsAfterSightings(), Texts{speakerCard});
    // Re-enabling lifts the block on further speakers, but the one that already had its card stays
    // used up. Hence nothing comes until Next appears.
    EXPECT_FALSE(reenable(11));
    EXPECT_EQ(cardsAfterSightings(), Texts{}) << "that is for the next speaker";
    simulate(phone, {"speaker", "--name", "Next"});
    EXPECT_EQ(cardsAfterSightings(), Texts{speakerCard});

    // Joining a network means nothing by itself. After reenable(100) the same change brings the
    // card back, and so does the later change of the store account.
    phone.device.setFact(facts::wifiNetwork, "Cabin");
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    phone.device.setFact(facts::wifiNetwork, {});
    EXPECT_FALSE(reenable(100));
    phone.device.setFact(facts::wifiNetwork, "Cabin");
    EXPECT_EQ(cardsAfterSightings(), Texts{speakerCard});
    phone.device.setFact(facts::storeAccount, false);
    EXPECT_EQ(cardsAfterSightings(), Texts{speakerCard});
}

TEST_F(SetupAgent, APaymentTerminalAndADiagnosticsPingActEachTimeThatTheyAsk) {
    std::vector<Dictionary> wakeUps;
    TestProgram& diagnostics = phone.device.install(
        {.identifier = "com.example.diagnostics", .services = {systemName::diagnosticsService}}, [&] {
            const auto& listener =
                keepInProgram(kondu::Listener::named(systemName::diagnosticsService, Program::current().mainQueue));
            // The handler is set before the listener is resumed, and each connection gets its
            // message handler before it is resumed, so the first message cannot be missed.
            listener->accepted = [&](const std::shared_ptr<kondu::Connection>& connection) {
                connection->message = [&](const kondu::Message& message) { wakeUps.push_back(message.body); };
                connection->resume();
            };
            listener->resume();
        });
    for (const char* action : {"12", "17"}) {
        const SimulatedThing thing = simulate(phone, {"speaker", "--action", action, "--name", action});
        letSightingsCome();
        // Between the two requests the thing has to stop asking, so that the second counts as a
        // new one. Each action thus asks twice, which gives the two posts and the two wake-ups
        // expected below.
        thing.type("done");
        thing.type("again");
        letSightingsCome();
    }
    EXPECT_EQ(phone.app.run([] { return NotifyName("com.velmar.velmarpay.proximity").posts(); }), 2u);
    EXPECT_EQ(wakeUps, std::vector(2, Dictionary{{"SharingKonduLaunch", true}}));
    // The handlers refer to wakeUps, a local of this test, while the device belongs to the fixture
    // and lives longer. The program is ended while the list still exists.
    diagnostics.kill();
}

TEST_F(SetupAgent, AWiFiPasswordIsOfferedOnlyToAContactAndOnlyForWhatMayBeShared) {
    phone.device.run([] {
        *ContactStore().save(
            {.identifier = "sam", .phoneNumbers = {"+1 555 010 0199"}, .emailAddresses = {"sam@example.com"}});
        *ContactStore().save({.identifier = "eve", .emailAddresses = {"eve@example.com"}}, ContactStore::Blocked::yes);
        *WiFiAddKnownNetwork("Cabin", std::string(64, 'a'));
        *WiFiAddKnownNetwork("Office", std::string(64, 'b'), WiFiShareMode::keptPrivate);
    });
    world.advance(1min);
    int guests = 0;
    const auto cardFor = [&](const char* network, const char* address) {
        // The running number gives each guest a name of its own, so that none is taken for a guest
        // seen before. An empty dictionary as the result means that no card came.
        simulate(phone, {"guest", "--wants", network, "--as", address, "--name", std::to_string(++guests)});
        letSightingsCome();
        return phone.takeCard().userInfo;
    };
    EXPECT_EQ(cardFor("Cabin", "stranger@example.com"), Dictionary());
    EXPECT_EQ(cardFor("Cabin", "eve@example.com"), Dictionary());
    EXPECT_EQ(cardFor("Office", "sam@example.com"), Dictionary());
    EXPECT_EQ(cardFor("IEEE", "sam@example.com"), Dictionary()) << "the hotspot serves nobody";

    // The number is stored with spaces and asked for without them, so the match does not depend on
    // how it is written. The capital letter in the hotspot case below checks the same for mail
    // addresses.
    const Dictionary known = cardFor("Cabin", "+15550100199");
    EXPECT_EQ(known.get("cid", ""), "sam");
    EXPECT_EQ(known.get("nw", ""), "Cabin");
    EXPECT_EQ(known.get("dn", ""), "Phone");
    // The card for a known network names it but does not carry its key; the hotspot's card has
    // both psk and hs.
    EXPECT_FALSE(known.contains("psk") || known.contains("hs"));

    hotspot->inUse = true;
    const Dictionary own = cardFor("IEEE", "Sam@example.com");
    EXPECT_TRUE(own.get("hs", false));
    // The fake's password is "password", yet the card must hold this 64-digit key and not the
    // password itself.
    EXPECT_EQ(own.get("psk", ""), "f42c6fc52df0ebef9ebb4b90b38a5f902e83fe1b135a70e23aed762e9710a12e");

    simulate(phone, {"guest", "--wants", "Cabin", "--as", "sam@example.com"});
    letSightingsCome();
    EXPECT_EQ(phone.cards().size(), 1u);
    // Withdraws the card that is already up, and the line after next shows that a new request gets
    // none either.
    phone.device.setFact(facts::passwordSharingAllowed, false);
    EXPECT_EQ(phone.takeCards(), Texts{});
    EXPECT_EQ(cardFor("Cabin", "sam@example.com"), Dictionary());
}

TEST_F(SetupAgent, ARequestForACardSaysWhyNoneHasCome) {
    const auto repair = [&](const SFDevice& device) {
        return phone.ask([&](SFClient& client, auto done) { client.setup().repairDevice(device, 3, done); });
    };
    const auto readTags = [&] {
        return phone.ask([&](SFClient& client, auto done) {
            client.setup().nfcTagReaderUIActivateWithEndpoint(Endpoint{1, 2}, {{"rssi", 7}}, done);
        });
    };
    const SFDevice speaker{.identifier = {{9}}};
    // With nothing triggered there is nothing to repeat, and a device without an identifier cannot
    // be repaired; each refusal has its own code.
    EXPECT_EQ(retrigger().code, -6727);
    EXPECT_EQ(repair({}).code, -6761);
    EXPECT_FALSE(readTags());
    // The card is left in place, since the next two requests must fail because of it. A repair
    // request is different and takes its place.
    EXPECT_EQ(phone.cards().at(0).userInfo.get("rssi", 0), 7);
    EXPECT_EQ(readTags(), statusError(-6721, "Prox UI Already Active"));
    EXPECT_EQ(phone.diagnose("dpick").code, -6721);
    EXPECT_FALSE(repair(speaker)) << "it replaces the card";
    EXPECT_EQ(phone.takeCard().userInfo.get("repairFlags", 0), 3);

    // Without a home screen both requests fail with the same code, also the repair that could
    // replace a card a moment ago.
    phone.device.setFact(facts::homeScreen, false);
    EXPECT_EQ(readTags().code, -6740);
    EXPECT_EQ(repair(speaker).code, -6740);
}

TEST_F(SetupAgent, RetriggerTakesTheLastPhone) {
    for (const char* kind : {"speaker", "new-phone", "tv-box"}) {
        simulate(phone, {kind});
        cardsAfterSightings();
    }
    // The box was triggered after the phone, yet the phone is chosen. Its card differs from one
    // made by a sighting in that it starts by itself and carries a triggerSecs above zero.
    EXPECT_FALSE(retrigger());
    const HeldCard card = phone.takeCard();
    EXPECT_EQ(card.mainController, phoneCard);
    EXPECT_EQ(card.userInfo.get("name", ""), "New Phone");
    EXPECT_TRUE(card.userInfo.get("autoStart", false));
    EXPECT_EQ(card.userInfo.get("triggerSecs", 0.0), 6);
}

TEST_F(SetupAgent, TheLastSetupURLIsOpenedWhenTheSlotBecomesEmpty) {
    // Counts attempts, whether they succeed or fail, because the last part of the test has no home
    // screen on which a URL could be opened.
    const auto opened = [&] { return log.count("Opened setup URL") + log.count("Open setup URL failed"); };
    phone.diagnose("tvbui");
    openSetupURL("settings:first");
    openSetupURL("settings:second");
    phone.diagnose("r417ui");
    EXPECT_EQ(opened(), 0) << "a card that is replaced frees nothing";
    // Taking the card empties the slot. Just one URL is kept while waiting, so the second request
    // has replaced the first.
    phone.takeCards();
    Texts urls;
    *phone.screen.perform([&](auto& home, auto done) {
        home.openedURLs([&urls, done](const Texts& all, const Error& error) { urls = all, done(error); });
    });
    EXPECT_EQ(urls, Texts{"settings:second"});

    phone.diagnose("tvbui");
    openSetupURL("settings:third");
    *Facts(phone.device.device).set(facts::homeScreen, false);  // unannounced, so the card is still up
    // The old card goes but the new one cannot be made without a home screen. The slot is empty
    // all the same, so the waiting URL is tried, which makes two attempts in all.
    phone.diagnose("r417ui");
    EXPECT_EQ(opened(), 2) << "also when the next card cannot be made";
}

TEST_F(SetupAgent, TestWordsChooseTheDeviceByTheirOption) {
    struct Case {
        const char *command, *device;
        std::string mainController;
        Dictionary more;
    };
    const Case cases[] = {
        {"r417ui", "01", speakerCard, {{"testParams", ""}, {"osVersion", 11u}}},
        {"r417ui-WiFiBadEnterprise", "0F", speakerCard, {{"testParams", "-WiFiBadEnterprise"}}},
        {"qraui-keychain", "0B", "QRASetupMainController"},
        {"pwui-long", "07", "PasswordSharingViewControllerProxy", {{"nw", "WiFiNetwork"}}},
        {"rpui-badwifi", "04", "RepairMainController", {{"name", "Living Room"}}},
        {"quolmui-fail", "02", phoneCard, {{"deviceClassCode", 3u}, {"autoStart", false}}},
        {"wsui", "01", watchCard, {{"advertisingName", "WATCH001"}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.command);
        EXPECT_FALSE(phone.diagnose(c.command));
        const HeldCard card = phone.takeCard();
        EXPECT_EQ(card.mainController, c.mainController);
        // The option picks the last two digits of the identifier: plain r417ui gives 01, and with
        // -WiFiBadEnterprise it gives 0F. The option is passed on with its hyphen as testParams.
        EXPECT_EQ(card.userInfo.get("deviceIdentifier", ""),
                  std::string("00000000-0000-0000-0000-0000000000") + c.device);
        // Compares just the listed keys, as the cards hold more than these; at() makes a missing
        // key fail.
        for (const Entry& entry : c.more) EXPECT_EQ(card.userInfo.at(entry.key), entry.value);
    }
    // Capitals do not matter, but the word has to match as a whole: with "now" added it is
    // refused.
    EXPECT_FALSE(phone.diagnose("PinHide"));
    EXPECT_EQ(phone.diagnose("pinhidenow").code, -6735);
}

TEST_F(SetupAgent, NoWatchCardComesOverTheWatchAppAndNoneForASecondWatch) {
    phone.app.run(
        [] { PLSLaunchApplicationWithIdentifier("com.velmar.Zuzuza", LaunchInto::foreground, [](Error) {}); });
    world.settle();
    simulate(phone, {"new-watch"});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_EQ(log.count("CuffinSetupUI: Suppressing UI while app is frontmost"), 1);

    *phone.screen.pressHomeButton();
    // The first watch got no card, yet it has used up the one for its type, so Second is refused
    // even with the watch app gone. After reenable(5) the next new watch, Third, is offered.
    simulate(phone, {"new-watch", "--name", "Second"});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_FALSE(reenable(5));
    simulate(phone, {"new-watch", "--name", "Third"});
    letSightingsCome();
    EXPECT_EQ(phone.takeCard().userInfo.get("advertisingName", ""), "Third");
}

TEST_F(SetupAgent, WatchesAreIgnoredAsSoonAsTheirPreferenceIsOff) {
    phone.device.setPreference("saWatch", 0);
    simulate(phone, {"new-watch"});
    letSightingsCome();
    EXPECT_EQ(phone.takeCards(), Texts{});
    // While the preference was off the watch was not used up, so the same one gets its card now,
    // without the screen being turned off.
    phone.device.setPreference("saWatch", 1);
    letSightingsCome();
    EXPECT_EQ(phone.takeCards(), Texts{watchCard});
}

TEST_F(SetupAgent, AnArchivedWatchIsTakenBackButNotInTheFirstFourHours) {
    TestThing watch = addThing("Watch", bluetooth::Kind::watchSetup);
    watch.device.setFact(facts::deviceClass, "watch");
    // The rest needs a watch that was paired and then archived, so the test stops here if either
    // step fails.
    ASSERT_FALSE(pair(phone.device, watch.device));
    ASSERT_FALSE(changePairing(phone.device, watch.device, &pairing::Control::archive));
    phone.device.setPreference("saWatchMigration", true);
    setDistance(phone.device, watch.device, 0.3);
    const auto pairedWatches = [&] {
        return phone.app.run([] { return ZUDudiveDodoziDazazere::sharedInstance()->getPairedDevices().size(); });
    };

    watch.say({});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_EQ(log.count("Ignoring WatchMigration...too soon"), 1);
    EXPECT_EQ(pairedWatches(), 0u);

    // With the screen off the watch is not looked at while the four hours pass. The log is cleared
    // so that the counts below belong to the second attempt alone, which pairs the watch again
    // without a card.
    phone.device.setFact(facts::screenOn, false);
    world.advance(4h);
    log.clear();
    phone.device.setFact(facts::screenOn, true);
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_EQ(pairedWatches(), 1u);
    EXPECT_EQ(log.count("Fast scan rate start"), 1);
    EXPECT_EQ(log.count("Fast scan rate stop"), 1);
}

TEST_F(SetupAgent, ThePINServerRunsOnlyWhenAskedForAndANewPeerEndsTheSessionBefore) {
    std::vector<std::string> events;
    const auto beginPairing = [&](const std::string& name) {
        TestProgram& peer = appOn(addConveyd(name));
        peer.run([&] {
            // The peer's program keeps the session, which must outlive this action. The name is
            // copied into the handlers, since the parameter is gone by the time they run.
            SFPINPairSession& session = *peer.keep(std::make_unique<SFPINPairSession>());
            session.peerDevice.identifier = bluetoothIDOf(phone.device);
            session.promptForPINHandler = [&events, name](auto...) { events.push_back(name + " is prompted"); };
            session.completionHandler = [&events, name](const Error& error) {
                events.push_back(name + (error ? " fails" : " is paired"));
            };
            session.activate();
        });
        world.advance(1s);
    };
    beginPairing("Early");
    phone.device.setPreference("saServerEnabled", true);
    beginPairing("First");
    beginPairing("Second");
    EXPECT_THAT(stateOf(phone.device), HasSubstr("PINPair session: "));
    phone.device.setPreference("saServerEnabled", false);
    // Early fails as no server is running yet, First fails when Second arrives, and Second when
    // the server is switched off. The order is left open because events of different peers may
    // cross.
    EXPECT_THAT(events, testing::UnorderedElementsAre("Early fails", "First is prompted", "First fails",
                                                      "Second is prompted", "Second fails"));
}

TEST_F(SetupAgent, NoTimerFiresWhileNothingIsNearOrInADayWithTheScreenOff) {
    // Lets the timers of the start run out, so that the count covers a phone at rest.
    world.advance(1min);
    EXPECT_EQ(wakeUpsWithin(1min), 0);

    simulate(phone, {"speaker"});
    simulate(phone, {"new-watch"});
    simulate(phone, {"earbuds", "--paired"});
    letSightingsCome();
    phone.device.setFact(facts::screenOn, false);
    // The things are still near when the screen goes off. A minute is allowed for what was under
    // way to end, and after that not one wake-up may fall within the whole day.
    world.advance(1min);
    EXPECT_EQ(wakeUpsWithin(24h), 0);
}

}  // namespace
