/*
 * Drives the setup card on a simulated phone and checks what the user meets when something is
 * missing or fails: the page, its texts, the settings it opens and the facts it changes. Some
 * tests open the card through a diagnose option, others bring a simulated speaker, partly with a
 * failure built in. Time is simulated as well, so delayed effects appear only once the test
 * advances the clock.
 */
#include "Cardstage/R417Setup/TestSpeakerWorld.h"
#include "platform/apps/AppInstalls.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

// The test framework builds this anew for each test, so facts set and URLs opened in one do not
// reach the next.
struct SpeakerResults : testing::Test, SpeakerWorld {};

TEST_F(SpeakerResults, EachOptionShowsItsPageAndItsSettingsOpenOnceTheCardHasGone) {
    // An empty `opens` marks a page whose button opens no settings; the loop then expects no
    // closing alert.
    struct Case {
        const char *option, *page, *title, *opens = "";
    };
    const char *wifi = "settings:page=WIFI", *account = "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE";
    const Case cases[] = {
        {"-fail", "DoneUI", "It does not answer (-6722)"},
        {"-nohome", "DwelloraError", "Share your home with the speaker?"},
        {"-nowifi", "WiFiError", "Wi-Fi is needed", wifi},
        {"-badwifi", "WiFiError", "This network can’t be used", wifi},
        {"-WiFiBadEnterprise", "WiFiError", "This network can’t be used", wifi},
        {"-nonimbrel", "NimbrelError", "Sign in on this phone", account},
        {"-nodxa2", "Nimbrel2Factor", "Your account needs sign-in codes",
         "settings:page=VELMAR_ACCOUNT&path=PASSWORD_AND_SECURITY"},
        {"-notrovel", "TrovelError", "Sign in to the store?", "settings:page=STORE"},
        {"-nokeychain", "NimbrelError", "This account can’t be used",
         "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE/com.velmar.Datakind.KeychainSync"},
    };
    // The list grows with the loop, because the phone's record of opened URLs is not reset between
    // cases. After "-nohome" it is still empty, after "-nowifi" it has one entry, and after
    // "-badwifi" the same URL stands in it twice.
    std::vector<std::string> opened;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.option);
        ASSERT_EQ(phone.diagnose("r417ui" + std::string(c.option)), Error());
        press("Set Up");
        ASSERT_TRUE(waitFor(c.page));
        EXPECT_EQ(textOf("titleLabel"), c.title);
        *screen.tap("doneButton");
        if (*c.opens) {
            ASSERT_TRUE(screen.shows("Set up the speaker later"));
            // While the closing alert is still up, the new URL must not have been opened; it joins
            // the expected list only after OK.
            EXPECT_EQ(openedURLs(), opened);
            *screen.tap("OK");
            opened.push_back(c.opens);
        }
        // Gives the card time to go. For cases without settings the same check shows that nothing
        // was opened late.
        world.advance(1s);
        EXPECT_EQ(openedURLs(), opened);
        endCard();
    }
}

TEST_F(SpeakerResults, WhatTheSpeakerNeedsIsTurnedOnOnTheWay) {
    // Each fact turned off here, and the removed app, brings up one of the pages walked through
    // below.
    phone.device.setFact(facts::storeAccount, false);
    phone.device.setFact(facts::homeCloud, false);
    phone.device.setFact(facts::locationServices, false);
    phone.device.setFact(facts::voiceAssistant, false);
    phone.device.setFact(facts::appRestore, false);
    phone.device.run([] { *setAppInstalled("com.velmar.Home", false); });
    const SimulatedThing speaker = bringSpeaker("Speaker");
    press("Set Up");
    typeCodeOf(speaker);
    // Each pair is a page to wait for and the button to press on it. The privacy text is only a
    // detour, which is why Location comes up again after Done.
    walk({{"TrovelError", "Not Now"}, {"DwelloraError", "Turn On"}, {"Location", "Location and your privacy"}});
    press("Done");
    walk({{"Location", "Not Now"}, {"VexaEnable", "Turn On"}, {"InstallHomeApp", "Install"}});
    EXPECT_TRUE(screen.shows("Installing…"));
    screen.savePage("installing");
    world.advance(3s);
    // The first tap ran with restoring turned off. Once it is on, the second tap can succeed and
    // the walk reaches the home picker.
    phone.device.setFact(facts::appRestore, true);
    *screen.tap("Install");  // it could not be restored
    ASSERT_TRUE(waitFor("HomePickerUI"));
    const auto isOn = [&](const FactInfo& fact) {
        return phone.device.run([&] { return Facts().value(fact) == true; });
    };
    // What was accepted on the way is now on, and what was declined is still off as set at the
    // start.
    EXPECT_TRUE(isOn(facts::homeCloud) && isOn(facts::voiceAssistant));
    EXPECT_FALSE(isOn(facts::storeAccount) || isOn(facts::locationServices));
}

TEST_F(SpeakerResults, WithoutItsSessionTheAnswerEndsTheCard) {
    // Both answers must end alike, since the session that would take them has failed: one closing
    // alert, then no alert and no URL.
    for (const char* button : {"Turn On", "Not Now"}) {
        const SimulatedThing speaker = bringSpeaker("Speaker", {"--fail", "301022", "--at", "60"});
        walk({{"Start", "Set Up"}, {"Location", button}, {"Set up the speaker later", "OK"}});
        world.advance(1s);
        EXPECT_THAT(screen.alerts(), testing::IsEmpty());
        // Ends this speaker, so the next round meets only its own.
        speaker.program.kill();
    }
    EXPECT_THAT(openedURLs(), testing::IsEmpty());
}

TEST_F(SpeakerResults, AnInternalBuildShowsTheErrorAndReportsIt) {
    phone.device.setFact(facts::internalBuild, true);
    // The same option that ends on the plain error page in the first test gives an alert with a
    // report button here, because of the internal build.
    ASSERT_EQ(phone.diagnose("r417ui-fail"), Error());
    walk({{"Start", "Set Up"}, {"Internal: ", "Report a Problem"}});
    EXPECT_THAT(openedURLs(),
                testing::ElementsAre(testing::HasSubstr("&Keywords=1002&Reproducibility=Unknown&Title=R417Setup")));
}

TEST_F(SpeakerResults, ASpeakerThatCannotJoinTheNetworkTellsItsAddress) {
    const SimulatedThing speaker = bringSpeaker("Speaker", {"--fail", "301021", "--at", "60"});
    walk({{"Start", "Set Up"}, {"WiFiError", "Speaker details"}});
    // Accepts six pairs of capital hex digits, five of them followed by a colon, such as
    // 02:AB:00:1F:9C:7E. While the details are open the info label is empty, and hiding them
    // brings its text back.
    EXPECT_THAT(screen.text(), testing::ContainsRegex("Wi-Fi address\n  ([0-9A-F]{2}:){5}[0-9A-F]{2}\n"));
    EXPECT_EQ(textOf("infoLabel"), "");
    screen.savePage("details");
    press("Hide details");
    EXPECT_THAT(textOf("infoLabel"), testing::HasSubstr("“Cabin”"));
}

}  // namespace
