#include "Cardstage/R417Setup/TestSpeakerWorld.h"
#include "platform/apps/AppInstalls.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

struct SpeakerResults : testing::Test, SpeakerWorld {};

TEST_F(SpeakerResults, EachButtonOpensItsSettingsOnceTheCardHasGone) {
    struct Case {
        const char *option, *title, *button, *opens;
    };
    const char *wifi = "settings:page=WIFI", *account = "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE";
    const Case cases[] = {
        {"-nowifi", "Wi-Fi is needed", "Open Wi-Fi Settings", wifi},
        {"-badwifi", "This network can’t be used", "Open Wi-Fi Settings", wifi},
        {"-WiFiBadEnterprise", "This network can’t be used", "Open Wi-Fi Settings", wifi},
        {"-nonimbrel", "Sign in on this phone", "Open Settings", account},
        {"-nodxa2", "Your account needs a second factor", "Open Settings",
         "settings:page=VELMAR_ACCOUNT&path=PASSWORD_AND_SECURITY"},
        {"-notrovel", "Sign in to the store?", "Open Settings", "settings:page=STORE"},
        {"-nokeychain", "This account can’t be used", "Open Settings",
         "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.KeychainSync"},
    };
    std::vector<std::string> opened;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.option);
        ASSERT_EQ(phone.diagnose("r417ui" + std::string(c.option)), Error());
        press("Set Up");
        ASSERT_TRUE(waitFor(c.title));
        press(c.button);
        ASSERT_TRUE(screen.shows("Set up the speaker later"));
        EXPECT_EQ(openedURLs(), opened);
        *screen.tap("OK");
        world.advance(1s);
        opened.push_back(c.opens);
        EXPECT_EQ(openedURLs(), opened);
        EXPECT_THAT(screen.alerts(), testing::IsEmpty());
    }
}

TEST_F(SpeakerResults, WhatTheSpeakerNeedsIsTurnedOnOnTheWay) {
    phone.device.setFact(facts::storeAccount, false);
    phone.device.setFact(facts::homeCloud, false);
    phone.device.setFact(facts::locationServices, false);
    phone.device.setFact(facts::voiceAssistant, false);
    phone.device.setFact(facts::appRestore, false);
    phone.device.run([] { *setAppInstalled("com.velmar.Home", false); });
    const SimulatedThing speaker = bringSpeaker("Speaker");
    press("Set Up");
    typeCodeOf(speaker);
    walk({{"TrovelError", "Not Now"}, {"DwelloraError", "Turn On"}, {"Location", "Location and your privacy"}});
    press("Done");
    walk({{"Location", "Not Now"}, {"VexaEnable", "Turn On"}, {"InstallHomeApp", "Install"}});
    EXPECT_TRUE(screen.shows("Installing…"));
    screen.savePage("installing");
    world.advance(3s);
    phone.device.setFact(facts::appRestore, true);
    *screen.tap("Install");  // it could not be restored
    ASSERT_TRUE(waitFor("HomePickerUI"));
    const auto isOn = [&](const FactInfo& fact) {
        return phone.device.run([&] { return Facts().value(fact) == true; });
    };
    EXPECT_TRUE(isOn(facts::homeCloud) && isOn(facts::voiceAssistant));
    EXPECT_FALSE(isOn(facts::storeAccount) || isOn(facts::locationServices));
}

TEST_F(SpeakerResults, AnInternalBuildShowsTheErrorAndReportsIt) {
    phone.device.setFact(facts::internalBuild, true);
    ASSERT_EQ(phone.diagnose("r417ui-fail"), Error());
    walk({{"Start", "Set Up"}, {"Internal: ", "Report a Problem"}});
    EXPECT_THAT(openedURLs(),
                testing::ElementsAre(testing::HasSubstr("&Keywords=1002&Reproducibility=Unknown&Title=R417Setup")));
}

TEST_F(SpeakerResults, ASpeakerThatCannotJoinTheNetworkTellsItsAddress) {
    const SimulatedThing speaker = bringSpeaker("Speaker", {"--fail", "301021", "--at", "60"});
    walk({{"Start", "Set Up"}, {"WiFiError", "Speaker details"}});
    EXPECT_THAT(screen.text(), testing::ContainsRegex("Wi-Fi address\n  ([0-9A-F]{2}:){5}[0-9A-F]{2}\n"));
    EXPECT_EQ(textOf("infoLabel"), "");
    screen.savePage("details");
    press("Hide details");
    EXPECT_THAT(textOf("infoLabel"), testing::HasSubstr("“Cabin”"));
}

}  // namespace
