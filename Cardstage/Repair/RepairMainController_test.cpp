#include "Cardstage/Repair/RepairMainController.h"

#include "platform/launch/NotifyName.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/cards/SetupCardWorld.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char* card = "RepairMainController";

struct RepairCard : testing::Test, SetupCardWorld {
    RepairCard() : SetupCardWorld(repairCards()) { phone.device.setPreference("saRepairSilent", 0); }

    AgentDevice& addSpeaker(const std::string& account) {
        AgentDevice& speaker = addAgents("Speaker", {"audio-accessory", account});
        speaker.device.setFact(facts::followUpItems, Array{"x-wifi", "x-nimbrel", "x-dwellora"});
        setDistance(phone.device, speaker.device, 0.3);
        world.advance(5s);
        return speaker;
    }
    static std::uint64_t problemsOf(AgentDevice& speaker) {
        return speaker.app.run([] { return NotifyName(kSFProblemsName).state(); });
    }
    static std::string knownKeyOf(AgentDevice& speaker) {
        const Result<Dictionary> known = speaker.app.run([] {
            return WiFiCopyNetworkInfo({{kWiFiInfoName, "Cabin"}});
        });
        return known ? known->get(kWiFiInfoKey, "") : "";
    }
    void raiseFor(AgentDevice& speaker) { raise(card, {{"deviceIdentifier", bluetoothIDOf(speaker.device).text()}}); }
};

TEST_F(RepairCard, GivesTheSpeakerThePhonesNetwork) {
    AgentDevice& speaker = addSpeaker(kim);
    ASSERT_NE(problemsOf(speaker), 0u);
    raiseFor(speaker);
    *screen.tap("Repair");
    EXPECT_FALSE(screen.tap("Repair"));
    EXPECT_THAT(awakeReasons(), ElementsAre("com.velmar.Cardstage.Repair"));
    for (const char* text : {"Joining Wi-Fi…", "Setting up your account…", "Adding it to your home…", "Done"})
        ASSERT_TRUE(waitFor(text));
    EXPECT_THAT(awakeReasons(), IsEmpty());
    EXPECT_EQ(problemsOf(speaker), 0u);
    EXPECT_EQ(knownKeyOf(speaker), wifiKey);
    *screen.tap("Done");
    world.advance(1s);
    const std::vector<Dictionary> records = usageRecords("Repair");
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0].get("action", 0), 9);
    EXPECT_EQ(records[1].get("error", 1), 0);
}

TEST_F(RepairCard, AStrangersSpeakerIsNotRepaired) {
    AgentDevice& speaker = addSpeaker("lee@example.com");
    raiseFor(speaker);
    *screen.tap("Repair");
    ASSERT_TRUE(waitFor("This speaker is not yours"));
    EXPECT_NE(problemsOf(speaker), 0u);
    EXPECT_EQ(knownKeyOf(speaker), "");
}

TEST_F(RepairCard, TheTestModes) {
    phone.device.setFact(facts::internalBuild, true);
    const std::tuple<int, Duration, const char*, const char*> cases[] = {
        {1, 3s, "Done", "The speaker works again"},
        {2, 3s, "Done", "Repair failed (-6700)"},
        {3, 0s, "WiFiError", "Wi-Fi is needed"},
        {4, 0s, "WiFiError", "This network can’t be used"},
    };
    for (const auto& [mode, delay, page, title] : cases) {
        SCOPED_TRACE(mode);
        raise(card, {{"deviceIdentifier", formatText("00000000-0000-0000-0000-00000000000%d", mode)},
                     {"colorCode", mode % 2}});
        EXPECT_EQ(screen.element("imageView").properties.get("name", ""),
                  mode % 2 ? "Roomel_Setup_Black-R417.png" : "Roomel_Setup_White-R417.png");
        *screen.tap("Repair");
        if (delay > 0s) {
            EXPECT_EQ(screen.topPage(), "Progress");
        }
        world.advance(delay);
        EXPECT_EQ(screen.topPage(), page);
        EXPECT_EQ(textOf("titleLabel"), title);
        screen.savePage(title);
        if (mode == 2) {
            *screen.tap("Report a Problem");
            EXPECT_THAT(openedURLs().back(), HasSubstr("Keywords=1002"));
        }
        *screen.tap(mode < 3 ? "doneButton" : "actionButton");
        world.advance(1s);
        *screen.pressHomeButton();
        EXPECT_THAT(screen.alerts(), IsEmpty());
    }
    EXPECT_EQ(openedURLs().back(), "settings:page=WIFI");
}

TEST_F(RepairCard, EveryWayOut) {
    expectEveryWayOut({.className = card});
    expectEveryWayOut({.className = card,
                       .userInfo = {{"deviceIdentifier", "00000000-0000-0000-0000-000000000001"}},
                       .walk = [&] { *screen.tap("Repair"); },
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

}  // namespace
