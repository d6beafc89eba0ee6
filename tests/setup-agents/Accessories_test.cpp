/*
 * Puts earbuds, headsets and a card tag near a simulated phone and checks which cards come up,
 * what they carry and which batteries the phone lists as power sources. Most tests place a thing,
 * let simulated time pass and then take the cards. Taking dismisses them, so a check sees just
 * what came up since the one before, and an empty result means that nothing new was raised. Things
 * come either as whole simulated products, steered by typed lines, or as bare ones that say
 * exactly the fields a test gives them.
 */
#include <gmock/gmock.h>

#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/metrics/ProximityRecords.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/passes/WalletAccountService.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/power/PowerSourcePublisher.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "tests/setup-agents/AgentWorld.h"
#include "vuvidir/Names.h"

namespace {

using bluetooth::Kind;
using testing::HasSubstr;
using Texts = std::vector<std::string>;

const std::string pairingCard = "ProximityPairingViewControllerProxy",
                  statusCard = "ProximityStatusViewControllerProxy";

struct Accessories : testing::Test, AgentWorld {
    Texts cardsAfterSightings() {
        letSightingsCome();
        return phone.takeCards();
    }
    Error retrigger() {
        return phone.ask([](SFClient& client, auto done) { client.headphones().retriggerProximityPairing(done); });
    }
    // One line for each source: name, part, level and power state, as in "Earbuds Right 0.79 1".
    // Comparing these texts checks the number of sources and their order too.
    Texts batteries() const {
        Texts texts;
        for (const SFPowerSource& source : phone.accessoryPowerSources())
            texts.push_back(
                formatText("%s %s %.2f %d", source.name, source.partID, source.chargeLevel, source.powerState));
        return texts;
    }
    void enterAsPaired(const bluetooth::PairedThing& thing) {
        phone.app.run([&] { *bluetooth::PairedThings().add(thing); });
        world.settle();
    }

    // Must stay ahead of log, which is initialised from it.
    AgentDevice& phone = addAgents("Phone");
    MemoryLog& log = *phone.device.log;
};

TEST_F(Accessories, NewEarbudsGetOneCardForEachOpeningOfTheirLid) {
    // Nothing has had a card yet, so there is none to raise again. Further down, after a card, the
    // same request succeeds.
    EXPECT_EQ(retrigger().code, -6727);
    const SimulatedThing buds = simulate(phone, {"earbuds", "--battery", "80,-79,50", "--colour", "2"});
    letSightingsCome();
    HeldCard card = phone.takeCard();
    EXPECT_EQ(card.mainController, pairingCard);
    EXPECT_THAT(card.userInfo.get("deviceAddress", ""), testing::MatchesRegex("([0-9A-F]{2}:){5}[0-9A-F]{2}"));
    // These two are checked for shape or presence alone and then erased, so that the rest can be
    // compared as a whole, where a key too many fails as well as a missing one.
    EXPECT_TRUE(card.userInfo.erase("sessionUUID") && card.userInfo.erase("deviceAddress"));
    // The percentages of --battery come as fractions with their sign kept: 80,-79,50 gives 0.8,
    // -0.79 and 0.5.
    EXPECT_EQ(card.userInfo, (Dictionary{{"batteryLevelLeft", 0.8},
                                         {"batteryLevelRight", -0.79},
                                         {"batteryLevelCase", 0.5},
                                         {"caseLEDColor", 0u},
                                         {"caseVers", 0u},
                                         {"colorCode", 2u},
                                         {"deviceIdentifier", buds.identifier.text()},
                                         {"model", "Budlet1,1"},
                                         {"pid", 0x6012u},
                                         {"supportedDevice", true}}));
    EXPECT_EQ(cardsAfterSightings(), Texts{}) << "nor for the other bud";
    EXPECT_EQ(batteries(), Texts{});

    // Closing the lid raises nothing by itself, but it makes the next "open" a new opening.
    buds.type("close");
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    buds.type("open");
    EXPECT_EQ(cardsAfterSightings(), Texts{pairingCard});

    // The buds vanish without closing their lid. After 11 s the agent has dropped the device but
    // still remembers that it was triggered. Simulating earbuds under the same usual name brings
    // back the same identifier, and that memory must not hold back their card.
    buds.program.kill();
    world.advance(11s);
    EXPECT_THAT(stateOf(phone.device, "prox"), HasSubstr("0 devices, 1 triggered\n    Orphaned triggered device"));
    simulate(phone, {"earbuds"});
    EXPECT_EQ(cardsAfterSightings(), Texts{pairingCard}) << "they were opened again out of reach";

    simulate(phone, {"headphones"});
    EXPECT_EQ(cardsAfterSightings(), Texts{pairingCard});
    // The card is already up when the answer comes, so no time needs to pass before it is taken.
    // The case level of -0.8 shows that it belongs to the headphones and not to the earbuds before
    // them, and autoStart marks it as raised on request.
    EXPECT_FALSE(retrigger());
    card = phone.takeCard();
    EXPECT_EQ(card.userInfo.get("batteryLevelCase", 0.0), -0.8) << "the last that had a card";
    EXPECT_TRUE(card.userInfo.get("autoStart", false));
}

TEST_F(Accessories, BudsThatTellOfTheirLidOneAfterTheOtherStillGetOneCardForEachOpening) {
    // Two bare things make one pair: they share an address and each names the other as its
    // counterpart.
    TestThing buds[] = {addThingBeside(phone, Kind::accessory, {}), addThingBeside(phone, Kind::accessory, {})};
    // The number of openings goes into both counters, so that a bud's message is told from an
    // earlier one by its count as well as by its lid.
    const auto cardsAfter = [&](int bud, bool closed, int openings) {
        buds[bud].say({{"setup", true},
                       {"bdAddr", Bytes(6, 1)},
                       {"counterpart", buds[1 - bud].identifier},
                       {"lc", closed ? 1 : 0},
                       {"locP", openings},
                       {"locS", openings}});
        return cardsAfterSightings();
    };
    // The first bud to tell of opening 1 gets the card, and the other, telling of the same one,
    // gets none. After both have closed, bud 0 reports opening 2 while bud 1 still stands at
    // closed with 1. The card then waits for bud 1 to agree, and comes once.
    EXPECT_EQ(cardsAfter(0, false, 1), Texts{pairingCard});
    EXPECT_EQ(cardsAfter(1, false, 1), Texts{});
    EXPECT_EQ(cardsAfter(0, true, 1), Texts{});
    EXPECT_EQ(cardsAfter(1, true, 1), Texts{});
    EXPECT_EQ(cardsAfter(0, false, 2), Texts{});
    EXPECT_EQ(cardsAfter(1, false, 2), Texts{pairingCard});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
}

TEST_F(Accessories, TheCardFollowsFromWhatTheBudsSayAndFromTheLock) {
    // The fields are laid over a common set for closed-in buds of a known model. An empty card
    // means that none may come up, and " to repair" is a suffix the check adds itself for a
    // pairing card with a repairRSSI.
    struct Case {
        const char* name;
        Dictionary fields;
        bool paired, locked;
        std::string card;
    };
    // The lock does not hold back the status card of paired buds or the pairing card of new ones
    // of a known model. It does hold back repairing, the mismatch card and new buds of an unknown
    // model.
    const Case cases[] = {
        {"in their case", {}, true, false, statusCard},
        {"in their case, locked", {}, true, true, statusCard},
        {"in an ear", {{"hsStatus", 0x212}}, true, false, ""},
        {"not earbuds", {{"model", "Headband1,1"}}, true, false, ""},
        {"somebody else's", {}, false, false, pairingCard + " to repair"},
        {"somebody else's, locked", {}, false, true, ""},
        {"mismatched", {{"subType", 4}, {"hsStatus", 0}}, false, false, statusCard},
        {"mismatched, locked", {{"subType", 4}}, false, true, ""},
        {"new, locked", {{"setup", true}}, false, true, pairingCard},
        {"new and unknown, locked", {{"setup", true}, {"model", "Other"}}, false, true, ""},
        {"new, of no model", {{"setup", true}, {"model", {}}}, false, false, pairingCard},
        {"new but busy", {{"setup", true}, {"hsStatus", 0x20}}, false, false, ""},
    };
    // Expected metrics, gathered under the controller of the card that was raised. Cases without a
    // card land under "0 cards", which is not compared with anything.
    std::map<std::string, std::vector<Dictionary>> raised;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        phone.device.setFact(facts::uiLocked, c.locked);
        *phone.screen.perform([](auto& home, auto done) { home.touch(done); });
        // Each case has a thing of its own, so what an earlier case triggered does not count
        // against it.
        TestThing buds = addThingBeside(phone, Kind::accessory, {});
        if (c.paired) enterAsPaired({buds.identifier});
        Dictionary fields{{"model", "Budlet2,1"}, {"hsStatus", 0x12}, {"bdAddr", Bytes(6, 1)}};
        fields.merge(c.fields);
        // A null model in the table stands for saying no model at all, so the key is taken out
        // rather than sent as null.
        if (fields.at("model").isNull()) fields.erase("model");
        buds.say(fields);
        letSightingsCome();
        const HeldCard card = phone.takeCard();
        EXPECT_EQ(card.mainController + (card.userInfo.get("repairRSSI", 0) == -45 ? " to repair" : ""),
                  c.card.empty() ? "0 cards" : c.card);
        Dictionary record{{"sessionUUID", card.userInfo.at("sessionUUID")}, {"rssi", -45}, {"smoothedRSSI", -45}};
        // The record has a model just when the card has one, which the case "new, of no model"
        // lacks.
        if (const std::string model = card.userInfo.get("model", ""); !model.empty()) record["model"] = model;
        raised[card.mainController].push_back(record);
        // Otherwise these buds would still be heard during the next case, and its card could be
        // theirs.
        buds.fallSilent();
    }
    const RecordedMetrics metrics(phone.device.folder);
    // Records are compared in the order of the cases. Repair cards count as pairing and mismatch
    // cards as status.
    EXPECT_EQ(metrics.records<QMTSharingProximityPairingTriggered>(metricID::proximityPairingTriggered),
              raised[pairingCard]);
    EXPECT_EQ(metrics.records<QMTSharingProximityStatusTriggered>(metricID::proximityStatusTriggered),
              raised[statusCard]);
}

// The retrigger's error differs from the -6727 given when nothing has been seen: here buds are
// there, but cannot be used without an address.
TEST_F(Accessories, BudsWithoutAnAddressGetNoCardAndARetriggerSaysSo) {
    addThingBeside(phone, Kind::accessory, {{"setup", true}});
    EXPECT_EQ(cardsAfterSightings(), Texts{});
    EXPECT_EQ(retrigger().code, -6761);
}

TEST_F(Accessories, BudsThatAreAlmostCloseEnoughAreListenedToFastOnceIn100Seconds) {
    // Raises the strength needed for pairing above what the buds reach, so they are heard but get
    // no card.
    phone.device.setPreference("ppPairRSSI", -30);
    simulate(phone, {"earbuds"});
    world.advance(105s);
    EXPECT_EQ(log.count("Fast scan rate start"), 1);
    EXPECT_EQ(log.count("Fast scan rate stopped (timer)"), 1);
    // Carries the run past the pause of 100 s, so that another fast scan can be under way when the
    // card comes. That one ends through the trigger and not through its timer.
    world.advance(7s);
    EXPECT_EQ(phone.takeCards(), Texts{});

    phone.device.setPreference("ppPairRSSI", -1000);
    EXPECT_EQ(cardsAfterSightings(), Texts{pairingCard}) << "out of range is the table's";
    EXPECT_EQ(log.count("Fast scan rate stopped (trigger pair)"), 1);
}

TEST_F(Accessories, TheBatteriesOfPairedEarbudsArePowerSourcesWhileTheyAreSeen) {
    const Arguments options{"earbuds", "--paired", "--product", "0x601B", "--battery", "100,-79,50"};
    const SimulatedThing buds = simulate(phone, options);
    world.advance(1min);
    // After a whole minute there must still be exactly one card: with two, takeCard() would answer
    // "2 cards" here.
    const HeldCard card = phone.takeCard();
    EXPECT_EQ(card.mainController, statusCard);
    EXPECT_EQ(card.userInfo.size(), 15u);
    // Of 100,-79,50 the negative level becomes 0.79 with state 1, the full one has state 3 and the
    // other state 2. The sign that a card keeps is thus turned into the state here, and 20 without
    // a sign gives state 2 below.
    EXPECT_EQ(batteries(), (Texts{"Earbuds Left 1.00 3", "Earbuds Right 0.79 1", "Sport Earbuds Case Case 0.50 2"}));
    buds.type("battery 100,20,50");
    EXPECT_EQ(batteries().at(1), "Earbuds Right 0.20 2");

    // The batteries outlast the last sighting by about 30 s: all three are there after 28 s and
    // none after 31 s.
    buds.program.kill();
    world.advance(28s);
    EXPECT_EQ(batteries().size(), 3u);
    world.advance(3s);
    EXPECT_EQ(batteries(), Texts{});

    simulate(phone, options);
    // With the screen off the batteries go without that wait.
    phone.device.setFact(facts::screenOn, false);
    EXPECT_EQ(batteries(), Texts{});
}

TEST_F(Accessories, ABatteryThatCouldNotBePublishedIsPublishedLater) {
    TestProgram& holder = phone.device.client({.identifier = "holder"});
    holder.run([] {
        for (std::size_t number = 0; number < publishedPowerSourcesMax; ++number) {
            // Keeping the publisher in the program holds its slot until holder is killed. A local
            // pointer would give the slot back at the end of each round, and the limit would never
            // be reached.
            auto& publisher = *keepInProgram(std::make_shared<PowerSourcePublisher>(Program::current().mainQueue));
            EXPECT_EQ(publisher.publish(
                          {.type = std::string(kSFPowerSourceTypeAccessory), .accessoryID = std::to_string(number)}),
                      0);
        }
    });
    simulate(phone, {"headphones", "--paired"});
    letSightingsCome();
    // All slots are the holder's, so the headphones' battery finds no room. Once they are free, it
    // must appear without the headphones being paired or simulated anew.
    EXPECT_EQ(batteries().size(), publishedPowerSourcesMax);
    holder.kill();
    letSightingsCome();
    EXPECT_EQ(batteries().size(), 1u);
}

TEST_F(Accessories, HeadsetsThatTellNoAddressKeepTheirOwnBatteries) {
    // Both headsets have the same name and no address. Two missing addresses must not count as one
    // and the same, or the second battery would replace the first.
    for (const int level : {10, 20}) {
        TestThing headset = addThingBeside(phone, Kind::accessory, {});
        enterAsPaired({headset.identifier, "Headset"});
        headset.say({{"battery", level}});
    }
    letSightingsCome();
    EXPECT_EQ(batteries(), (Texts{"Headset Single 0.10 1", "Headset Single 0.20 1"}));
}

TEST_F(Accessories, TestWordsMakeUpHeadphones) {
    // Only the keys listed in some are compared, as a made-up card carries more than these.
    struct Case {
        const char* command;
        std::string card;
        Dictionary some;
    };
    // Options follow the command word directly, divided by commas; the second case shows that
    // capitals and a space after a comma do not matter.
    const Case cases[] = {
        {"ppair", pairingCard, {{"pid", 0x6012u}, {"batteryLevelCase", 0.88}, {"deviceAddress", "00:00:00:00:00:00"}}},
        {"ppairModel=Snipe, REPAIR,color=7",
         pairingCard,
         {{"pid", 0x6015u}, {"batteryLevelCase", -0.12}, {"repairMode", true}, {"colorCode", 7u}}},
        {"ppairpid=9,fail",
         pairingCard,
         {{"supportedDevice", false}, {"deviceIdentifier", "00000000-0000-0000-0000-000000000001"}}},
        {"pstatamber,cradle", statusCard, {{"caseLEDColor", 2u}, {"caseVers", 1u}}},
        {"mismatch", statusCard, {{"subType", 4u}, {"pid2", 0x601Fu}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.command);
        EXPECT_FALSE(phone.diagnose(c.command));
        const HeldCard card = phone.takeCard();
        EXPECT_EQ(card.mainController, c.card);
        for (const Entry& entry : c.some) EXPECT_EQ(card.userInfo.at(entry.key), entry.value);
    }
}

TEST_F(Accessories, BluetoothInteractionIsCountedUntilItsClientGoes) {
    phone.app.run([&] {
        // The app keeps the client beyond this block, so that it goes only with the program. Its
        // two calls count as one user.
        SFClient& client = *phone.app.keep(std::make_unique<SFClient>());
        client.headphones().bluetoothUserInteraction({});
        client.headphones().bluetoothUserInteraction({});
    });
    world.settle();
    EXPECT_THAT(stateOf(phone.device, "prox"), HasSubstr("BTUser 1, RSSI Pair -45|-60"));
    phone.app.kill();
    EXPECT_THAT(stateOf(phone.device, "prox"), HasSubstr("BTUser 0"));
}

TEST_F(Accessories, ATagRaisesTheActivationCardOnlyWithAnAccountAndAtAGoodMoment) {
    // Gives the number of cards now up, without taking them, so a card from an earlier tap counts
    // again. The log is cleared first, so that an error code found afterwards belongs to the
    // latest tap.
    const auto tap = [&](std::optional<std::string> code, Dictionary testInfo = {}) {
        log.clear();
        phone.app.run([&] { DistributedCenter::current()->post(walletTagNotification, code, testInfo); });
        world.settle();
        return phone.cards().size();
    };
    EXPECT_EQ(tap("code"), 0u);
    EXPECT_EQ(tap("code", {{"testParams", "1"}}), 0u) << "the card that is made up has no state";
    EXPECT_EQ(tap("code", {{"testParams", "1"}, {"physicalCard", 1}}), 1u);
    phone.takeCards();

    *issuePhysicalCard(phone.device.device, "Ada", "code");
    // With the account in place, the other conditions are broken one at a time: no code, another
    // physicalCard value, a held assertion, and the passcode on the display.
    EXPECT_EQ(tap({}), 0u);
    EXPECT_EQ(tap("code", {{"physicalCard", 5}}), 0u);
    TestProgram& holder = phone.holdAssertion(kSFAssertionPreventVelmarCardActivation);
    EXPECT_EQ(tap("code"), 0u);
    holder.kill();
    phone.device.setFact(facts::displayLayout, Array{"passcode"});
    EXPECT_EQ(tap("code"), 0u);
    EXPECT_TRUE(log.contains("-6709"));
    phone.device.setFact(facts::displayLayout, {});

    EXPECT_EQ(tap("code"), 1u);
    // The count stays at 1 because the first card is still up. The second tap is refused with
    // -6721, and the card taken below still has the first code.
    EXPECT_EQ(tap("other"), 1u);
    EXPECT_TRUE(log.contains("-6721"));
    EXPECT_EQ(phone.takeCard().userInfo, (Dictionary{{"activationCode", "code"}}));
}

TEST_F(Accessories, PicturesAreAskedForFromTheFirstUnlockOnAndGoWithTheLastDeviceThatNeedsThem) {
    // Counts the files in the assets folder. The error code keeps a folder that does not exist
    // from throwing; it then counts as 0.
    const auto fetched = [&] {
        std::error_code none;
        Texts names;
        for (const auto& file : std::filesystem::directory_iterator(phone.device.folder / "Library/DeviceAssets", none))
            names.push_back(file.path().filename());
        return names.size();
    };
    const auto unpair = [&](std::uint8_t number) {
        phone.app.run([&] { *bluetooth::PairedThings().remove({{number}}); });
        world.settle();
    };
    phone.device.setFact(facts::modelCode, "Phone11,2");
    // Locking before the reboot puts the phone in its state before the first unlock, where pairing
    // a device must not start a task.
    phone.device.setFact(facts::lockState, facts::bagLocked);
    phone.device.reboot();
    world.settle();
    enterAsPaired({.identifier = {{1}}, .productIdentifier = 0x6012});
    EXPECT_THAT(stateOf(phone.device), HasSubstr("## Tasks:\n    None\n"));
    phone.device.setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_EQ(fetched(), 2u);

    // The second device has the same product as the first and shares its pictures. They stay when
    // 1 goes and are removed with 2, the last that needs them; one file remains.
    enterAsPaired({.identifier = {{2}}, .productIdentifier = 0x6012});
    enterAsPaired({.identifier = {{3}}, .productIdentifier = 509});
    unpair(1);
    unpair(3);
    EXPECT_EQ(fetched(), 2u);
    unpair(2);
    EXPECT_EQ(fetched(), 1u);

    // A fetch that fails must leave the watch's pictures outstanding rather than forgotten, and
    // removing the watch must still clean up after them.
    phone.device.setFact(facts::assets, "error");
    TestDevice& watch = addDevice("Watch", {"watch"});
    ASSERT_FALSE(pair(phone.device, watch));
    EXPECT_THAT(stateOf(phone.device), testing::ContainsRegex("state: Outstanding, [^\n]*Watch30"));
    ASSERT_FALSE(changePairing(phone.device, watch, &pairing::Control::remove));
    EXPECT_EQ(log.count("cleaning up assets"), 2);
}

}  // namespace
