/*
 * Runs whole cards against a simulated phone, screen and accessories, and checks what the user
 * sees, what got paired and which usage records were written. A card comes up either because a
 * simulated accessory is near or because the test raises it with a request(). Simulated time
 * passes through the world's clock, so long waits are part of a test's meaning. One test plays
 * random steps from seeds, and the last two check the rule for the status page and the film files
 * without a card.
 */
#include "Cardstage/ProximityPairing/ProximityCards.h"

#include <cmath>
#include <random>

#include "Cardstage/ProximityPairing/ProximityViewType.h"
#include "Cardstage/common/CardRecords.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plugins/Resources.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/Seeds.h"
#include "platform/ui/Drawings.h"
#include "platform/ui/Film.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char *pairingCard = "ProximityPairingViewControllerProxy",
                     *statusCard = "ProximityStatusViewControllerProxy";
// With these identifiers a raised card pairs or fails although no accessory is simulated.
constexpr const char *pairsInTest = "00000000-0000-0000-0000-000000000000",
                     *failsInTest = "00000000-0000-0000-0000-000000000001";

Dictionary request(const Dictionary& more = {}) {
    Dictionary info{{"supportedDevice", true}, {"deviceIdentifier", pairsInTest}, {"pid", 0x6012},
                    {"sessionUUID", "S1"},     {"batteryLevelLeft", 0.8},         {"batteryLevelRight", 0.8},
                    {"batteryLevelCase", -0.5}};
    // The caller's values replace the defaults, so a test names only what matters to it.
    info.merge(more);
    return info;
}

struct ProximityWorld : CardWorld {
    explicit ProximityWorld(std::uint64_t seed = 0) : CardWorld(proximityCards(), seed) {}

    void press(std::string_view button) {
        // A failed assertion leaves only this helper, not the test that called it, which goes on
        // to its own checks.
        ASSERT_TRUE(world.advanceUntil([&] { return screen.shows(button); }, 20s)) << button << "\n" << screen.text();
        world.advance(1s);  // the first button comes in late
        ASSERT_TRUE(screen.tap(button)) << screen.text();
    }
    bool cardEnds() {
        // Looks once a second for at most 20 simulated seconds, so a card that stays gives false
        // instead of hanging the test.
        for (int second = 0; second < 20 && !screen.alerts().empty(); ++second) world.advance(1s);
        return screen.alerts().empty();
    }
    void lockWithPasscode() {
        phone.device.run([] {
            const DeviceLock lock(Device::current());
            *lock.setPasscode(asBytes("2580"), 1);
            *lock.lock();
        });
        *screen.perform([](auto& home, auto done) { home.touch(done); });
    }
    void unlock() {
        *screen.type("2580");
        std::ignore = screen.pressReturn();
    }
    std::vector<std::string> awakeReasons() { return screen.look().layers.back().info.awakeReasons; }
    std::string film() { return screen.element("avView").properties.get("film", ""); }
    std::vector<bluetooth::PairedThing> pairedThings() {
        std::vector<bluetooth::PairedThing> things;
        phone.device.run([&] { things = bluetooth::PairedThings().all(); });
        return things;
    }

    template <class Record>
    std::vector<int> column(std::uint32_t metric, std::string_view field) {
        std::vector<int> values;
        // A record without the field shows up as 999, which no expectation here contains, so a
        // missing value cannot pass for a real one.
        for (const Dictionary& record : RecordedMetrics(phone.device.folder).records<Record>(metric))
            values.push_back(record.get(field, 999));
        return values;
    }
    auto errorCodes() {
        // There is one entry for each record, so comparing the list also checks how many records
        // were written.
        return column<QMTSharingProximityPairingResult>(metricID::proximityPairingResult, "errorCode");
    }
    auto dismissTypes() {
        return column<QMTSharingProximityStatusResult>(metricID::proximityStatusResult, "dismissType");
    }
};

struct Earbuds : testing::Test, ProximityWorld {};

TEST_F(Earbuds, WithoutAssetsTheCardComesLateWithAPicture) {
    phone.device.setFact(facts::assets, "silent");
    const SimulatedThing buds = simulate(phone, {"earbuds"});
    // Nothing may show during the first 4 s, and the page must be there within 4 s more. That pins
    // the wait for the assets between 4 and 8 s.
    world.advance(4s);
    EXPECT_EQ(screen.topPage(), "");
    ASSERT_TRUE(waitFor("Pair", 4s));
    EXPECT_EQ(screen.element("imageView").properties.at("name"), "Budling-Case-Open-Y613.png");
    world.advance(1s);
    std::ignore = screen.tap("Connect");  // answered only after another wait for the assets
    ASSERT_TRUE(waitFor("StatusCombinedCase"));
    buds.type("close");
    ASSERT_TRUE(cardEnds());
    // The earbuds are paired by now, so opening the lid brings the status card and not another
    // offer. Without assets it has a row of pictures in place of the film.
    buds.type("open");
    ASSERT_TRUE(waitFor("StatusMovie"));
    EXPECT_EQ(screen.element("picturesView").kind, "row");
}

TEST_F(Earbuds, NewOnesPairShowTheirBatteriesAndGetTheStatusCardNextTime) {
    const SimulatedThing buds = simulate(phone, {"earbuds", "--name", "Ada's Buds", "--colour", "3"});
    ASSERT_TRUE(waitFor("Pair"));
    EXPECT_THAT(film(), EndsWith("connect-engage.movie"));
    // The button cannot be tapped yet when the page has only just come, which is why press() waits
    // a second.
    EXPECT_FALSE(screen.tap("Connect"));
    // A minute outlasts the intro, so the loop must have taken over by then.
    world.advance(1min);
    EXPECT_THAT(film(), EndsWith("connect-loop.movie"));
    EXPECT_TRUE(screen.element("avView").properties.contains("began"));
    screen.savePage("offered");

    press("Connect");
    ASSERT_TRUE(waitFor("80%"));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    EXPECT_THAT(saidBy(buds), HasSubstr("Paired with Phone"));
    EXPECT_EQ(textOf("titleLabel"), "Ada's Buds");
    EXPECT_EQ(textOf("caseBatteryView"), "50%");
    EXPECT_THAT(film(), EndsWith("ProxCard_loop.movie"));
    // A pair of earbuds leaves two entries, while the single headphones of a later test leave one.
    ASSERT_EQ(pairedThings().size(), 2u);
    EXPECT_EQ(pairedThings()[0].colorCode, 3);
    screen.savePage("paired");

    buds.type("battery -60,-70,50");
    ASSERT_TRUE(waitFor("70%"));
    EXPECT_EQ(screen.element("budsBatteryView").properties.at("charging"), false);
    press("Done");
    ASSERT_TRUE(cardEnds());
    EXPECT_THAT(errorCodes(), ElementsAre(0));

    // The pairing outlives both the card and the accessory: when earbuds of the same name return,
    // they get the status card.
    buds.program.kill();
    world.advance(15s);
    simulate(phone, {"earbuds", "--name", "Ada's Buds"});
    EXPECT_TRUE(waitFor("StatusMovie"));
}

// The list holds only the -6709 of the refusal. The second attempt succeeds after the card has
// made its one report, so no 0 follows.
TEST_F(Earbuds, ARefusalOffersAnotherTryWhichIsNotReported) {
    const SimulatedThing buds = simulate(phone, {"earbuds", "--refuse"});
    press("Connect");
    ASSERT_TRUE(waitFor("Connection failed"));
    EXPECT_FALSE(screen.shows("Report a Problem"));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    EXPECT_THAT(pairedThings(), IsEmpty());
    screen.savePage("failed");

    // The new simulation does not refuse, so the same card can succeed at the second try.
    buds.program.kill();
    simulate(phone, {"earbuds"});
    press("Try Again");
    ASSERT_TRUE(waitFor("80%"));
    EXPECT_THAT(errorCodes(), ElementsAre(-6709));
}

TEST_F(Earbuds, AnAccessoryThatIsNotThereFailsInTime) {
    // The second address lacks a colon. The well-formed one is looked for in vain and gives -6722,
    // while the malformed one gives -6705.
    for (const char* address : {"0A:1B:2C:3D:4E:5F", "0A1B:2C:3D:4E:5F"}) {
        // Without an identifier only the address is left to search by, and autoStart begins the
        // attempt without a press of Connect.
        raise(pairingCard, request({{"deviceIdentifier", ""}, {"deviceAddress", address}, {"autoStart", true}}));
        ASSERT_TRUE(waitFor("Connection failed", 31s));
        press("Close");
        ASSERT_TRUE(cardEnds());
    }
    EXPECT_THAT(errorCodes(), ElementsAre(-6722, -6705));
}

TEST_F(Earbuds, WhileConnectingOnlyTheCrossAndTheHomeButtonClose) {
    TestThing buds =
        addThingBeside(phone, bluetooth::Kind::accessory,
                       {{"setup", true}, {"model", "Budlet1,1"}, {"pid", 0x6012}, {"bdAddr", Bytes(6, 1)}});
    press("Connect");
    screen.savePage("connecting");
    EXPECT_THAT(awakeReasons(), ElementsAre("com.velmar.Cardstage.ProximityPairing"));
    // On the offer a closed lid would end the card. Here it must not, because an attempt is under
    // way.
    buds.say({{"setup", true}, {"model", "Budlet1,1"}, {"lc", 1}});
    world.advance(5s);
    EXPECT_TRUE(screen.shows("Connecting…"));
    press("Close");
    ASSERT_TRUE(cardEnds());

    // No accessory has this address, so the card keeps connecting for as long as the ways out are
    // tried. The list at the end names those that must not close it.
    const Dictionary silent = request({{"deviceIdentifier", ""}, {"deviceAddress", "0A:1B:2C:3D:4E:5F"}});
    expectEveryWayOut({pairingCard, silent, [&] { press("Connect"); }, {WayOut::tapBeside, WayOut::swipe}});
}

TEST_F(Earbuds, TheCardGoesWithTheLidAndWithTheAccessory) {
    const SimulatedThing buds = simulate(phone, {"earbuds"});
    ASSERT_TRUE(waitFor("Pair"));
    buds.type("close");
    ASSERT_TRUE(cardEnds());
    buds.type("open");
    ASSERT_TRUE(waitFor("Pair"));
    world.advance(2s);
    buds.program.kill();
    ASSERT_TRUE(cardEnds());
    // Neither end was the user's choice and no attempt was made, so both records keep noOutcome,
    // which is 1.
    EXPECT_THAT(errorCodes(), ElementsAre(1, 1));
}

TEST_F(Earbuds, AFailureStaysUntilItIsRead) {
    const SimulatedThing buds = simulate(phone, {"earbuds", "--refuse"});
    press("Connect");
    ASSERT_TRUE(waitFor("Connection failed"));
    // The lid and then the loss of the accessory would each dismiss an offer. A failure has to
    // outlast both, since the user may not have read it yet.
    buds.type("close");
    world.advance(20s);
    buds.program.kill();
    world.advance(1min);
    EXPECT_TRUE(screen.shows("Connection failed"));
    press("Close");
    EXPECT_TRUE(cardEnds());
}

TEST_F(Earbuds, EachWayOutHasItsRecord) {
    screen.raise({"com.velmar.Cardstage", pairingCard}, request());
    world.advance(1500ms);
    *screen.tapBeside();
    ASSERT_TRUE(cardEnds());
    // The record is compared byte for byte and includes the time until the user's response, so the
    // 1.5 s waited above is part of the expected value.
    EXPECT_EQ(toHex(RecordedMetrics(phone.device.folder).entries().at(0).record.value()),
              "12025331180020dc0b28bdcbffffffffffffff013000");

    expectEveryWayOut({pairingCard, request(), [] {}});
    // The first -6723 belongs to the tap above, and the others come from the ways out in turn. The
    // last three are noOutcome, homeButtonPressed and disappeared.
    EXPECT_THAT(errorCodes(), ElementsAre(-6723, -6723, -6723, 1, -6757, -6726));
    expectEveryWayOut({statusCard, request(), [] {}});
    EXPECT_THAT(dismissTypes(), ElementsAre(5, 1));
}

TEST_F(Earbuds, EveryWayOutOfEveryPage) {
    // The two seconds let the attempt finish, so that the ways out are tried on the page that
    // follows it.
    const Task connect = [&] { press("Connect"), world.advance(2s); };
    // Together the entries reach the offer, the pages after a pairing, the training, the failure,
    // the repair, the unsupported product, the status card and the mismatch page. The failure
    // lists the swipe apart, because a swipe does not close it.
    const WaysOut cards[] = {
        {pairingCard, request()},
        {pairingCard, request(), connect},
        {pairingCard, request({{"pid", 0x6016}, {"batteryLevelLeft", 0}, {"batteryLevelRight", 0}}), connect},
        {pairingCard, request({{"pid", 0x601F}}), connect},
        {pairingCard, request({{"deviceIdentifier", failsInTest}}), connect, {WayOut::swipe}},
        {pairingCard, request({{"repairMode", true}}), connect},
        {pairingCard, request({{"supportedDevice", false}}), [] {}},
        {statusCard, request()},
        {statusCard, request({{"subType", 4}}), [] {}},
    };
    for (const WaysOut& card : cards) expectEveryWayOut(card);
}

TEST_F(Earbuds, WhatFollowsThePairingDependsOnTheProduct) {
    // `page` is the page expected after pairing, `gauge` an element on it that must have a text,
    // and `film` the end of the film's path.
    struct Case {
        const char* name;
        Dictionary info;
        bool wakePhrase;
        const char *page, *gauge, *film;
    };
    const Dictionary single{{"batteryLevelLeft", 0.0}, {"batteryLevelRight", 0.0}};
    // The first two cases both have caseVers 1. Only the default product 0x6012 changes to the
    // folder 10000, while 0x6013 keeps its own, as shownProduct() decides.
    const Case cases[] = {
        {"newer case",
         {{"caseVers", 1}},
         false,
         "Pair",
         "budsBatteryView",
         "10000/fallback/ProxCard_loop-charged.movie"},
        {"one battery",
         {{"pid", 0x6013}, {"caseVers", 1}},
         false,
         "Pair",
         "mainBatteryView",
         "6013/fallback/ProxCard_loop.movie"},
        {"no film", {{"pid", 0x6016}}, false, "StatusSingle", "caseBatteryView", ""},
        {"second", {{"pid", 0x601F}}, false, "Training", "infoLabel", ""},
        {"second, trained", {{"pid", 0x601F}}, true, "Pair", "caseBatteryView", "6012/fallback/ProxCard_loop.movie"},
        {"sport", {{"pid", 0x601B}}, true, "Pair", "budsBatteryView", "601B/fallback/ProxCard_loop-charged.movie"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // The fact belongs to the phone and outlasts a card, so every case sets it anew. It
        // decides whether 0x601F goes to the training or straight to its batteries.
        phone.device.setFact(facts::wakePhrase, c.wakePhrase);
        Dictionary info = request(c.info);
        // These products have a single battery, so the 0.8 that request() gives for left and right
        // has to go.
        if (info.at("pid") == 0x6013 || info.at("pid") == 0x6016) info.merge(single);
        raise(pairingCard, info);
        world.advance(3s);
        if (info.at("pid") != 0x6012 && info.at("pid") != 0x601F) screen.savePage(c.name + std::string(" offered"));
        press("Connect");
        world.advance(2s);
        EXPECT_EQ(screen.topPage(), c.page);
        EXPECT_NE(textOf(c.gauge), "");
        EXPECT_THAT(film(), EndsWith(c.film));
        screen.savePage(c.name);
        press("Close");
        ASSERT_TRUE(cardEnds());
    }
}

TEST_F(Earbuds, TheTrainingLeadsToTheStatusPage) {
    phone.device.setFact(facts::wakePhrase, true);
    phone.device.run([] { *Defaults(sharingPreferencesDomain).set("ppHS", "no"); });
    const SimulatedThing buds = simulate(phone, {"earbuds", "--product", "0x601B"});
    // Both answers to the training must lead to the same status page. The privacy page is opened
    // and closed on the way, and must return to the question.
    for (const char* button : {"Continue", "Not Now"}) {
        press("Connect");
        ASSERT_TRUE(waitFor("your Sport Earbuds"));
        press("About Vexa and privacy");
        ASSERT_TRUE(waitFor("VexaPrivacy"));
        press("Done");
        press(button);
        ASSERT_TRUE(waitFor("StatusCombinedCase"));
        screen.savePage("sport");
        buds.type("close");
        ASSERT_TRUE(cardEnds());
        // Holding the button makes the paired earbuds ask for pairing again, so that the second
        // round can start with Connect as well.
        buds.type("hold");
    }
    // The status page reports although it was reached inside the pairing card, and 6 is its record
    // for a closed lid.
    EXPECT_THAT(dismissTypes(), ElementsAre(6, 6));
}

TEST_F(Earbuds, ThoseOfAnotherDevicePairOnceTheirButtonIsHeldCloseBy) {
    for (const char* product : {"0x6012", "0x601B"}) {
        const SimulatedThing buds =
            simulate(phone, {"earbuds", "--name", product, "--product", product, "--paired-elsewhere"});
        ASSERT_TRUE(waitFor("to this phone instead"));
        screen.savePage(product);
        press("Connect");
        ASSERT_TRUE(waitFor("RepairInstructions"));
        world.advance(5s);
        EXPECT_THAT(film(), EndsWith("repair-loop.movie"));
        screen.savePage(product);

        // At a distance of 3 the held button is not enough and the page stays. Once the earbuds
        // are at 0.3 they pair without another hold.
        moveThing(buds, phone, 3);
        world.advance(2s);
        buds.type("hold");
        world.advance(3s);
        EXPECT_EQ(screen.topPage(), "RepairInstructions");
        moveThing(buds, phone, 0.3);
        world.advance(5s);
        EXPECT_THAT(saidBy(buds), HasSubstr("Paired with Phone"));
        press("Close");
        ASSERT_TRUE(cardEnds());
    }
    EXPECT_THAT(errorCodes(), ElementsAre(0, 0));
}

// The card comes up for the first earbuds but pairs with the second, and from then on its life
// must hang on the second alone.
TEST_F(Earbuds, TheCardFollowsThoseWhoseButtonWasHeldAlsoIfItCameForOthers) {
    const SimulatedThing others = simulate(phone, {"earbuds", "--name", "Others", "--paired-elsewhere"});
    press("Connect");
    ASSERT_TRUE(waitFor("RepairInstructions"));
    const SimulatedThing held = simulate(phone, {"earbuds", "--name", "Held"});
    ASSERT_TRUE(waitFor("80%"));
    others.program.kill();
    // This is time enough for the loss of the first earbuds to be noticed, so a card that still
    // followed them would have closed by now.
    world.advance(20s);
    EXPECT_TRUE(screen.shows("80%"));
    // Losing the earbuds that were really paired does end it.
    held.program.kill();
    EXPECT_TRUE(cardEnds());
}

TEST_F(Earbuds, AnUnknownProductOffersAnUpdateAndPairsAllTheSame) {
    const SimulatedThing band = simulate(phone, {"headphones", "--product", "0x6014"});
    // An unknown product can be paired regardless of the offered update, and its one battery leads
    // to the single status page.
    press("Set Up Anyway");
    ASSERT_TRUE(waitFor("StatusSingle"));
    EXPECT_EQ(pairedThings().size(), 1u);
    band.type("close");
    ASSERT_TRUE(cardEnds());

    raise(pairingCard);
    // Going to the update opens the settings and must also take the card away.
    press("Check for Update");
    EXPECT_TRUE(waitFor("settings:page=UPDATE"));
    EXPECT_THAT(screen.alerts(), IsEmpty());
}

TEST_F(Earbuds, OnALockedScreenConnectAsksForThePasscode) {
    lockWithPasscode();
    const SimulatedThing buds = simulate(phone, {"earbuds"});
    ASSERT_TRUE(waitFor("Pair"));
    *screen.pressHomeButton();
    press("Unlock to Connect");
    // Giving up at the passcode ends the card before any attempt, so the record keeps the 1 of
    // noOutcome.
    press("Cancel");
    ASSERT_TRUE(cardEnds());
    EXPECT_THAT(errorCodes(), ElementsAre(1));

    // Closing and opening the lid makes the earbuds ask afresh, which brings a new card for the
    // second half.
    buds.type("close");
    world.advance(2s);
    buds.type("open");
    press("Unlock to Connect");
    // The unlock was asked for by Connect, so the pairing goes on by itself and no second press is
    // needed.
    unlock();
    ASSERT_TRUE(waitFor("80%"));
    EXPECT_THAT(saidBy(buds), HasSubstr("Paired with Phone"));
}

TEST_F(Earbuds, TheButtonFollowsAnUnlockThatItDidNotAskFor) {
    lockWithPasscode();
    raise(pairingCard, request());
    ASSERT_TRUE(waitFor("Unlock to Connect"));
    *phone.device.run([] { return DeviceLock().unlock(asBytes("2580")); });
    world.advance(1s);
    EXPECT_FALSE(screen.shows("Unlock to Connect"));
    press("Connect");
    ASSERT_TRUE(waitFor("80%"));
}

TEST_F(Earbuds, ThatConveydDoesNotKnowConnectAfterTheUnlockAllTheSame) {
    lockWithPasscode();
    raise(pairingCard, request());
    press("Unlock to Connect");
    unlock();
    world.advance(2s);
    EXPECT_FALSE(screen.shows("Unlock to Connect"));
    // Unlike with simulated earbuds, the unlock does not carry on with the pairing here. The
    // button has its plain title back and takes another press.
    press("Connect");
    ASSERT_TRUE(waitFor("80%"));
}

TEST_F(Earbuds, AnInternalBuildOffersAReport) {
    phone.device.setFact(facts::internalBuild, true);
    // The failing identifier gives the error -6700, which has to appear again in the title of the
    // report.
    raise(pairingCard, request({{"deviceIdentifier", failsInTest}}));
    press("Connect");
    ASSERT_TRUE(waitFor("Report a Problem"));
    screen.savePage("internal");
    press("Report a Problem");
    EXPECT_TRUE(waitFor("Tesk1%3A%20Proximity%20Pairing%20Failed%20%28-6700%29"));
}

TEST_F(Earbuds, TheStatusCardFollowsTheBatteriesAndReportsOnce) {
    const SimulatedThing buds = simulate(phone, {"earbuds", "--paired", "--battery", "50,45,80"});
    ASSERT_TRUE(waitFor("StatusMovie"));
    // Levels of 50 and 45 are close enough for one common gauge, which shows the lower.
    EXPECT_EQ(textOf("bothBatteryView"), "45%");
    EXPECT_EQ(textOf("titleLabel"), "Earbuds");
    EXPECT_THAT(film(), EndsWith("ProxCard_loop.movie"));
    screen.savePage("playing");
    // Each step changes the levels under an open card and names the page that must follow: 50 and
    // 20 are too far apart for one gauge, and a case at 0 counts as absent.
    const std::pair<const char*, const char*> steps[] = {
        {"50,20,80", "StatusSplitCase"},   {"50,50,80", "StatusCombinedCase"}, {"50,0,0", "StatusSplitNoCase"},
        {"9,9,0", "StatusCombinedNoCase"}, {"0,0,30", "StatusSingle"},
    };
    for (const auto& [levels, page] : steps) {
        buds.type(std::string("battery ") + levels);
        ASSERT_TRUE(waitFor(page));
        // The warning sign beside the right earbud may exist only in the step where the left has a
        // charge and the right has none.
        EXPECT_EQ(screen.element("rightExclamationPointImageView").kind.empty(), std::string(levels) != "50,0,0");
    }
    buds.type("close");
    // A change of levels after the lid has closed must neither keep the card nor add a second
    // record.
    buds.type("battery 0,0,29");
    ASSERT_TRUE(cardEnds());
    EXPECT_THAT(dismissTypes(), ElementsAre(6));
    // A signal strength is negative, so this fails both for an unset 0 and for the 999 of a
    // missing field.
    EXPECT_LT(column<QMTSharingProximityStatusResult>(metricID::proximityStatusResult, "rssi").at(0), 0);

    buds.type("open");
    ASSERT_TRUE(waitFor("StatusSingle"));
    world.advance(2s);
    buds.program.kill();
    ASSERT_TRUE(cardEnds());
    // The second card ended by the loss of the earbuds, recorded as 7, where a closed lid gives 6.
    EXPECT_THAT(dismissTypes(), ElementsAre(6, 7));
}

TEST_F(Earbuds, TheMismatchPageNamesEachGeneration) {
    // With headsetStatus 0x80 `pid` speaks for the left earbud, and otherwise for the right. A
    // product of 0 is taken to be the other generation: in the last case the right one is 0x6012,
    // the first generation, so the left must be the second.
    const std::pair<Dictionary, const char*> leftOnes[] = {
        {{{"pid", 0x6012}, {"pid2", 0x601F}, {"headsetStatus", 0x80}}, "First generation"},
        {{{"pid", 0x6012}}, "Second generation"},
        {{{"pid", 0}, {"pid2", 0x6012}, {"headsetStatus", 0x80}}, "Second generation"},
    };
    for (auto [info, left] : leftOnes) {
        info["subType"] = 4;
        raise(statusCard, request(info));
        EXPECT_EQ(textOf("leftMinorLabel"), left);
        EXPECT_NE(textOf("rightMinorLabel"), left);
        press("OK");
        ASSERT_TRUE(cardEnds());
    }
    // The mismatch page closes without a usage record, unlike the battery pages of the same card.
    EXPECT_THAT(dismissTypes(), IsEmpty());
}

TEST_F(Earbuds, TheTestNotificationChangesThePage) {
    const auto post = [&](const Dictionary& words) {
        // The notice is posted from within the app's process and gets a second to arrive before
        // the page is looked at.
        phone.app.run([&] { DistributedCenter::current()->post("com.velmar.Cardstage.test", {}, words); });
        world.advance(1s);
    };
    raise(pairingCard, request());
    post({{"Status", 1}});
    EXPECT_EQ(screen.topPage(), "StatusCombinedCase");
    post({{"B", 0.3}});
    EXPECT_EQ(screen.topPage(), "StatusCombinedNoCase");
    EXPECT_EQ(textOf("bothBatteryView"), "30%");
}

// Plays eight random steps on a card for each seed, then clears every disturbance and checks what
// must hold whatever happened: the card ends, nothing is left over, the records agree with the
// pairings, and the next earbuds can pair.
TEST(EarbudsAnyOrder, EachCardEndsWithOneRecordThatIsTrueAndTheNextPairs) {
    const Seeds seeds(24);
    std::set<int> outcomes;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        ProximityWorld w(seed);
        // The steps draw from the seed, so the number in the trace is enough to repeat a failing
        // run.
        std::mt19937_64 random(seed);
        // Every third seed takes 0x601F, whose pairing may lead through the training.
        const SimulatedThing buds = w.simulate(w.phone, {"earbuds", "--product", seed % 3 ? "0x6012" : "0x601F"});
        ASSERT_TRUE(w.waitFor("Pair"));
        w.world.advance(1s);
        Misfortunes misfortunes{w.world, {facts::radioTopic, facts::screenTopic}};
        const Task strike = [&] {
            // Even seeds strike no misfortune, so they reach the strict checks of the records
            // further down.
            if (seed % 2) misfortunes.strike();
        };
        // The button may be gone or covered at this point, so a tap that fails is no error.
        const Task connect = [&] { std::ignore = w.screen.tap("connectButton"); };
        // Connecting and striking stand twice among the 14 steps, which doubles their chance.
        const Task steps[] = {connect,
                              connect,
                              [&] { std::ignore = w.screen.drag(60); },
                              [&] { std::ignore = w.screen.drop(); },
                              [&] { std::ignore = w.screen.tapBeside(); },
                              [&] { std::ignore = w.screen.tap("Continue"); },
                              [&] { buds.type(random() % 2 ? "battery 50,20,80" : "battery 50,50,80"); },
                              [&] { buds.type(random() % 2 ? "close" : "open"); },
                              [&] { w.phone.conveyd.restart(); },
                              strike,
                              strike,
                              [&] { w.phone.device.setFact(facts::bluetooth, random() % 2 == 1); },
                              [&] { w.phone.device.setFact(facts::uiLocked, random() % 2 == 1); },
                              [&] { std::ignore = w.screen.pressHomeButton(); }};
        for (int step = 0; step < 8; ++step) {
            steps[random() % std::size(steps)]();
            // Up to 399 ms pass between steps, so that a step can also fall into an attempt or a
            // transition that is still running.
            w.world.advance(1ms * (random() % 400));
        }
        // From here on everything is put right again except the earbuds, which vanish, so that the
        // card has a reason to go.
        std::ignore = w.screen.drop();
        misfortunes.endAll();
        buds.program.kill();
        w.phone.device.setFact(facts::bluetooth, true);
        w.phone.device.setFact(facts::uiLocked, false);
        w.world.advance(3s);
        std::ignore = w.screen.tap("Continue");  // the offer of the wake phrase waits for an answer
        if (!w.cardEnds()) w.press("Close");     // a failure stays, and so do the levels of buds that it saw no more
        ASSERT_TRUE(w.cardEnds()) << w.screen.text();

        EXPECT_THAT(w.leftovers(), IsEmpty());
        if (misfortunes.counts.empty()) {  // or a full disk or a power cut may have taken a record
            const std::vector<int> errors = w.errorCodes();
            const auto countOf = [records = w.usageRecords("PP")](const char* operation) {
                return std::ranges::count_if(records,
                                             [&](const Dictionary& each) { return each.at("_op") == operation; });
            };
            // Every pairing card that was shown has written exactly one outcome.
            EXPECT_EQ(std::ssize(errors), countOf("PairUI"));
            // A success may be recorded only if something was really paired, and then once,
            // however often Connect was tapped.
            EXPECT_EQ(std::ranges::count(errors, 0), w.pairedThings().empty() ? 0 : 1);
            EXPECT_LE(countOf("StatusResult"), countOf("StatusUI") + 1);
            outcomes.insert(errors.begin(), errors.end());
        }

        // Whatever the steps did, new earbuds must still get a card and pair. Their two entries
        // alone satisfy the last count.
        w.phone.turnScreenOffAndOn();
        w.simulate(w.phone, {"earbuds", "--name", "Next"});
        w.press("Connect");
        EXPECT_TRUE(w.waitFor("80%"));
        EXPECT_GE(w.pairedThings().size(), 2u);
    }
    // A short run of seeds may miss an outcome by chance, so only a long one must have seen a
    // success, a card without outcome and a cancellation.
    if (seeds.enoughForAllEnds) {
        EXPECT_THAT(outcomes, testing::IsSupersetOf({0, 1, -6723}));
    }
}

TEST(StatusPageRule, FollowsTheLevels) {
    using enum ProximityViewType;
    // The levels are left, right and case, followed by the present page and the wanted one. A gap
    // of 0.09 still counts as equal and one of 0.11 splits, as does an earbud at 0 beside one with
    // a charge. The film stays if it is showing and may open a card, but does not follow Pairing.
    // A case that is NAN counts as absent, like one at 0.
    const std::tuple<BatteryLevels, ProximityViewType, ProximityViewType> cases[] = {
        {{0.5, 0.41, 0.8}, None, StatusMovie},          {{0.5, 0.5, -0.8}, StatusMovie, StatusMovie},
        {{0.5, 0.5, 0.8}, Pairing, StatusCombinedCase}, {{0.5, 0.39, 0.8}, None, StatusSplitCase},
        {{0.5, -0.5, 0}, None, StatusSplitNoCase},      {{-0.05, 0, 0.8}, None, StatusSplitCase},
        {{0.5, 0.5, NAN}, None, StatusCombinedNoCase},  {{0, 0, 0.3}, None, StatusSingle},
    };
    for (const auto& [levels, current, wanted] : cases)
        EXPECT_EQ(statusViewTypeFor(levels, current), wanted) << levels.left << " " << levels.right;
}

// Films name their pictures by text, so a renamed or forgotten drawing would otherwise show only
// when the film plays.
TEST(AssetBundles, EveryFilmHasItsDrawings) {
    int films = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(resourcesFolder() / "assets")) {
        if (entry.path().extension() != ".movie") continue;
        const Result<ui::Film> film = ui::Film::read(entry.path());
        ASSERT_TRUE(film) << film.error().text;
        for (const auto& layer : film->layers) EXPECT_TRUE(ui::Drawings().find(layer.picture)) << layer.picture;
        ++films;
    }
    // Without a least number the test would also pass on an empty folder, where the loop checks
    // nothing.
    EXPECT_GE(films, 16);
}

}  // namespace
