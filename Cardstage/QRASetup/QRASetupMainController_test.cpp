#include "Cardstage/QRASetup/QRASetupMainController.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/cards/SetupCardWorld.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* card = "QRASetupMainController";

std::string testDevice(int mode) { return formatText("00000000-0000-0000-0000-0000000000%02X", mode); }

struct HomeAudioSetup : testing::Test, SetupCardWorld {
    HomeAudioSetup() : SetupCardWorld(homeAudioSetupCards()) {}

    std::vector<std::string> usage() {
        std::vector<std::string> records;
        for (const Dictionary& record : usageRecords("QRASetup"))
            records.push_back(formatText("%s %d %d", record.get("_op", ""),
                                         record.get("action", record.get("error", -1)), record.get("badPIN", 0)));
        return records;
    }
};

TEST_F(HomeAudioSetup, GetsAPlaceAndTheNetworkAndIsRecorded) {
    const SimulatedThing device = bring({"home-audio"});
    ASSERT_TRUE(waitFor("Connect"));
    *screen.tap("Connect");
    ASSERT_TRUE(waitFor("AuthUI"));
    *screen.type(codeOf(device) == "0000" ? "0001" : "0000");
    ASSERT_TRUE(waitFor("That code is wrong"));
    *screen.type(codeOf(device));
    ASSERT_TRUE(waitFor("ProgressUI"));
    choose("HomePickerUI", "My Home");
    ASSERT_TRUE(waitFor("RoomPickerUI"));
    EXPECT_EQ(screen.element("roomPickerView").properties.get("slantedFrom", -1), 0) << "the home has no room yet";
    choose("RoomPickerUI", "Office");
    ASSERT_TRUE(waitFor("DoneUI"));
    EXPECT_TRUE(isSetUp(device, "My Home", "Office")) << testing::PrintToString(savedBy(device));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    *screen.tap("Done");
    world.advance(1s);
    EXPECT_THAT(usage(), ElementsAre("Start 9 0", "Done 0 1"));
}

TEST_F(HomeAudioSetup, FailuresEndTheSessionAndNameTheirReason) {
    const SimulatedThing device = bring({"home-audio", "--fail", "301015", "--at", "35"});
    ASSERT_TRUE(waitFor("Connect"));
    *screen.tap("Connect");
    ASSERT_TRUE(waitFor("NimbrelMismatch"));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    EXPECT_EQ(savedBy(device), Dictionary());
    *screen.tap("Close");
    world.advance(1s);
    EXPECT_THAT(usage(), ElementsAre("Start 9 0", "Done 301015 0"));

    device.program.kill();
    phone.turnScreenOffAndOn();
    phone.device.setFact(facts::homes, Array(1, Dictionary{{"name", "Inn"}, {"owner", "lee@example.com"}}));
    proveCode(bring({"home-audio", "--name", "Another"}), "Connect");
    choose("HomePickerUI", "Inn");
    EXPECT_TRUE(waitFor("Only its owner can add a device"));
}

TEST_F(HomeAudioSetup, TheTestModes) {
    const std::tuple<int, const char*, const char*, const char*> cases[] = {
        {2, "DoneUI", "It does not answer (-6722)", ""},
        {4, "WiFiError", "Wi-Fi is needed", "settings:page=WIFI"},
        {5, "WiFiError", "This network can’t be used", "settings:page=WIFI"},
        {6, "NimbrelError", "Sign in first", "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE"},
        {7, "NimbrelError", "This account can’t be used", "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE"},
        {8, "TrovelError", "Sign in to the store", "settings:page=STORE"},
        {9, "DwelloraError", "Turn on Home",
         "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.Home"},
        {10, "NimbrelMismatch", "Two accounts are in use", "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE"},
        {11, "NimbrelKeychainError", "Turn on Keychain",
         "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.KeychainSync"},
    };
    phone.device.setFact(facts::internalBuild, true);
    for (const auto& [mode, page, title, opened] : cases) {
        SCOPED_TRACE(mode);
        raise(card, {{"deviceIdentifier", testDevice(mode)}});
        *screen.tap("Connect");
        if (mode < 4) world.advance(1s), *screen.type("7315"), world.advance(2s);
        EXPECT_EQ(screen.topPage(), page);
        EXPECT_EQ(textOf("titleLabel"), title);
        screen.savePage(title);
        *screen.tap(*opened ? "actionButton" : "doneButton");
        world.advance(1s);
        if (*opened) {
            EXPECT_EQ(openedURLs().back(), opened);
        }
        *screen.pressHomeButton();
        EXPECT_THAT(screen.alerts(), IsEmpty());
    }

    raise(card, {{"deviceIdentifier", testDevice(1)}});
    *screen.tap("Connect");
    world.advance(1s);
    *screen.type("7315");
    world.advance(1s);
    EXPECT_EQ(screen.topPage(), "ProgressUI");
    world.advance(1s);
    choose("HomePickerUI", "Cabin");
    world.advance(1s);
    choose("RoomPickerUI", "Garage");
    world.advance(1s);
    EXPECT_TRUE(screen.shows("Home audio is ready"));
}

// On a locked screen the first press of the home button is to unlock it.
TEST_F(HomeAudioSetup, WaysOutAndTheirRecords) {
    phone.device.run([] {
        *DeviceLock().setPasscode(asBytes("2580"), 1);
        *DeviceLock().lock();
    });
    *screen.perform([](auto& home, auto done) { home.touch(done); });
    const auto locked = raise(card);
    EXPECT_TRUE(screen.shows("Unlock to Connect")) << screen.text();
    for (const bool ends : {false, true}) {
        *screen.pressHomeButton();
        world.advance(1s);
        EXPECT_EQ(locked->hasEnded(), ends);
    }
    *phone.device.run([] { return DeviceLock().unlock(asBytes("2580")); });

    raise(card, {{"deviceIdentifier", testDevice(4)}, {"autoStart", 1}});
    EXPECT_EQ(screen.topPage(), "WiFiError");
    phone.device.post("com.velmar.sharing.ProxCard.dismiss");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_THAT(usage(), ElementsAre("Start 4 0", "Done 301000 0", "Start 11 0"));

    expectEveryWayOut({.className = card, .userInfo = {{"deviceIdentifier", testDevice(1)}}});
    expectEveryWayOut({.className = card,
                       .userInfo = {{"deviceIdentifier", testDevice(1)}},
                       .walk = [&] { *screen.tap("Connect"), world.advance(1s); },
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

}  // namespace
