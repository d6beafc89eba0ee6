#include "Cardstage/TelvaneSetup/TelvaneSetupMainController.h"

#include "Cardstage/common/setup/SetupCards.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/cards/SetupCardWorld.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char* card = "TelvaneSetupMainController";

struct TVBoxSetup : testing::Test, SetupCardWorld {
    TVBoxSetup() : SetupCardWorld(tvBoxSetupCards()) {
        phone.device.run([] { *DeviceLock().setPasscode(asBytes("2580"), 1); });
    }
};

TEST_F(TVBoxSetup, GivesTheBoxAPlaceAndTheNetworkAfterAWrongCode) {
    phone.device.setFact(facts::homes, Array{Dictionary{{"name", "My Home"}}, Dictionary{{"name", "Lake House"}}});
    phone.device.setFact(facts::accountAltQSID, "000123");
    const SimulatedThing box = bring({"tv-box"});
    ASSERT_TRUE(waitFor("Set Up"));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    *screen.tap("Set Up");
    EXPECT_THAT(awakeReasons(), ElementsAre("com.velmar.Cardstage.TelvaneSetup"));

    ASSERT_TRUE(waitFor("Auth"));
    *screen.type(codeOf(box) == "0000" ? "0001" : "0000");
    ASSERT_TRUE(waitFor("That code is wrong"));
    EXPECT_EQ(screen.element("infoLabel").properties.at("color"), "red");
    EXPECT_EQ(textOf("pinEntryView"), "");
    *screen.type(codeOf(box));
    ASSERT_TRUE(waitFor("Progress"));
    choose("HomePickerUI", "Lake House");
    choose("RoomPickerUI", "Kitchen");
    for (const char* text : {"Joining Wi-Fi…", "Activating…", "Setting up your account…", "Adding it to your home…"})
        ASSERT_TRUE(waitFor(text));
    EXPECT_THAT(awakeReasons(), testing::SizeIs(1));

    ASSERT_TRUE(waitFor("Done"));
    EXPECT_TRUE(screen.shows("It has your Wi-Fi network and your account."));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    EXPECT_TRUE(isSetUp(box, "Lake House", "Kitchen")) << testing::PrintToString(savedBy(box));
    *screen.tap("Done");
    world.advance(1min);
    EXPECT_THAT(screen.alerts(), IsEmpty()) << "it needs no setup any more";
}

TEST_F(TVBoxSetup, TheHomeThatIsChosenAtFirstIsTheUsersOwn) {
    phone.device.setFact(facts::homes, Array{Dictionary{{"name", "Inn"}, {"owner", "lee@example.com"}},
                                             Dictionary{{"name", "Lake House"}}});
    proveCode(bring({"tv-box"}), "Set Up");
    choose("HomePickerUI", "");
    EXPECT_TRUE(waitFor("RoomPickerUI"));
}

TEST_F(TVBoxSetup, APasscodeIsRequiredUnlessAPreferenceSaysNo) {
    phone.device.run([] { *DeviceLock().setPasscode({}, 1); });
    for (const bool hasQuorlin : {false, true}) {
        phone.device.setFact(facts::quorlin, hasQuorlin);
        raise(card);
        *screen.tap("Set Up");
        EXPECT_EQ(screen.topPage(), "NoPasscode");
        *screen.tap("Set a Passcode");
        world.advance(1s);
    }
    EXPECT_THAT(openedURLs(),
                ElementsAre("settings:page=PRINTSEAL_PASSCODE&path=PRINTSEAL_PASSCODE", "settings:page=Quorlin"));

    phone.device.setPreference("saPasscodeRequired", 0);
    bring({"tv-box"});
    ASSERT_TRUE(waitFor("Set Up"));
    *screen.tap("Set Up");
    EXPECT_TRUE(waitFor("Auth"));
}

TEST_F(TVBoxSetup, AFailureNamesItsReasonAndTheBoxCanBeSetUpAgain) {
    phone.device.setFact(facts::internalBuild, true);
    const SimulatedThing box = bring({"tv-box", "--fail", "301021", "--at", "200"});
    setUp(box, "Set Up");
    ASSERT_TRUE(waitFor("It could not join Wi-Fi"));
    EXPECT_TRUE(screen.shows("Report a Problem"));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    *screen.tap("Report a Problem");
    EXPECT_THAT(openedURLs(), ElementsAre(HasSubstr("TelvaneSetup%3A%20Devedizev%20Izori%20Failed%3A")));
    EXPECT_EQ(savedBy(box), Dictionary());
    *screen.tap("OK");
    world.advance(1s);

    phone.turnScreenOffAndOn();
    phone.device.setFact(facts::homes, Array(1, Dictionary{{"name", "Inn"}, {"owner", "lee@example.com"}}));
    proveCode(box, "Set Up");
    choose("HomePickerUI", "Inn");
    EXPECT_TRUE(waitFor("Only its owner can add a device"));
    screen.savePage("home of somebody else");
}

TEST_F(TVBoxSetup, AnotherPhonesCardClosesWhenTheCodeIsProven) {
    AgentDevice& other = addWithCards("Other", {.account = kim});
    const SimulatedThing box = bring({"tv-box"});
    setDistance(phone.device, other.device, 0.3);
    moveThing(box, other, 0.3);
    ASSERT_TRUE(waitFor("Set Up"));
    ASSERT_TRUE(world.advanceUntil([&] { return other.screen.shows("Set Up"); }, 30s));
    *screen.tap("Set Up");
    ASSERT_TRUE(waitFor("Auth"));
    world.advance(5s);
    EXPECT_EQ(other.screen.alerts().size(), 1u);
    *screen.type(codeOf(box));
    ASSERT_TRUE(waitFor("HomePickerUI"));
    world.advance(5s);
    EXPECT_THAT(other.screen.alerts(), IsEmpty());
    EXPECT_THAT(other.device.log->text(), HasSubstr("Auto-dismissing on setup started"));
}

TEST_F(TVBoxSetup, TestFlagsForceAResult) {
    const std::tuple<const char*, const char*, const char*, std::vector<std::string>> cases[] = {
        {"0x18", "WiFiError", "Wi-Fi is needed", {"settings:page=WIFI"}},
        {"0x10", "WiFiError", "This network can’t be used", {"settings:page=WIFI"}},
        {"0x20", "NimbrelError", "Sign in first", {"settings:"}},
        {"0x4",
         "NoPasscode",
         "Only a phone with a passcode",
         {"settings:page=PRINTSEAL_PASSCODE&path=PRINTSEAL_PASSCODE"}},
        {"0x2000000", "Done", "It could not join Wi-Fi", {}},
    };
    for (const auto& [flags, page, text, opened] : cases) {
        SCOPED_TRACE(flags);
        const std::size_t openedBefore = openedURLs().size();
        raise(card, {{"testParams", flags}});
        *screen.tap("Set Up");
        EXPECT_EQ(screen.topPage(), page);
        EXPECT_THAT(screen.text(), HasSubstr(text));
        screen.savePage(flags);
        *screen.tap(opened.empty() ? "doneButton" : "actionButton");
        world.advance(1s);
        std::vector<std::string> urls = openedURLs();
        urls.erase(urls.begin(), urls.begin() + static_cast<std::ptrdiff_t>(openedBefore));
        EXPECT_EQ(urls, opened);
        *screen.pressHomeButton();
        EXPECT_THAT(screen.alerts(), IsEmpty());
    }
}

TEST_F(TVBoxSetup, ACardThatIsClosedBeforeItShowsItsFailureNeverSaysReady) {
    const SimulatedThing box = bring({"tv-box"});
    ASSERT_TRUE(waitFor("Set Up"));
    world.advance(1s);
    moveThing(box, phone, 100);
    *screen.tap("Set Up");
    *screen.drag(60);
    while (phone.device.log->text().find("### Setup failed") == std::string::npos) world.advance(10ms);
    world.advance(100ms);
    ASSERT_EQ(screen.topPage(), "Start") << "a card springs back before its page changes";
    *screen.tap("Close");
    for (; !screen.alerts().empty(); world.advance(10ms)) ASSERT_FALSE(screen.shows("The TV box is ready"));
}

TEST_F(TVBoxSetup, TheTestModeWalksAllPages) {
    for (const char* flags : {"1", "2"}) {
        raise(card, {{"testParams", flags}});
        *screen.tap("Set Up");
        world.advance(1s);
        *screen.type("1234");
        screen.savePage("checking");
        world.advance(1s);
        EXPECT_TRUE(screen.shows("That code is wrong"));
        *screen.type("7315");
        world.advance(1s);
        choose("HomePickerUI", "Cabin");
        world.advance(1s);
        choose("RoomPickerUI", "Garage");
        world.advance(1s);
        if (*flags == '1') {
            EXPECT_EQ(screen.topPage(), "Progress");
            world.advance(2s);
            EXPECT_TRUE(screen.shows("The TV box is ready"));
        } else {
            EXPECT_TRUE(screen.shows("It does not answer"));
        }
        screen.savePage(flags);
        *screen.tap("doneButton");
        world.advance(1s);
    }
}

TEST_F(TVBoxSetup, EveryWayOut) {
    expectEveryWayOut({.className = card});
    expectEveryWayOut({.className = card,
                       .userInfo = {{"testParams", "1"}, {"osVersion", 5}},
                       .walk = [&] { *screen.tap("Set Up"), world.advance(1s); },
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

TEST(SetupRooms, BeginWithOneThatTheHomeHas) {
    const std::string living = "Living Room";
    const struct {
        std::vector<std::string> rooms;
        int firstSuggested, chosen;
    } cases[] = {
        {{"Basement", "Kitchen", living}, 0, 2},
        {{"Porch", "Den", "Basement", living}, 2, 0},
        {{"Porch", living, "Basement"}, 2, 1},
        {{"Porch", living}, -1, 1},
        {{"Porch"}, 0, 0},
    };
    CardWorld world({});
    for (const auto& c : cases)
        EXPECT_EQ(world.phone.device.run([&] { return usualRoom(c.rooms, c.firstSuggested); }), c.chosen);
}

TEST(SetupFailure, IsNeverSuccess) {
    const std::pair<Dictionary, std::int64_t> cases[] = {
        {{}, -6700},
        {{{"eo", "text"}}, -6700},
        {{{"eo", archive(Error())}}, -6700},
        {{{"eo", archive(statusError(301000))}}, 301000},
    };
    for (const auto& [info, status] : cases) EXPECT_EQ(setupFailureIn(info).code, status);
}

}  // namespace
