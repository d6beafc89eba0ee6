/*
 * Walks through the speaker's card from outside, by pressing its buttons on a simulated phone
 * beside a simulated speaker. The checks compare three things: the page on top, what the speaker
 * has saved, and the usage events that were posted. Time moves by `waitFor` and `world.advance`,
 * so a wait must come before a check of anything that takes time. Runs with test modes and flags
 * reach pages without a speaker. The last test leaves the fixed paths and takes random steps from
 * seeds, checking what must hold in whatever order things happen.
 */
#include <random>

#include "Cardstage/R417Setup/TestSpeakerWorld.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/Seeds.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// googletest builds a new fixture for each test, so facts and preferences set on the phone do not
// reach the next test. Within one test they stay, which is why loops below set their facts again
// in each round.
struct SpeakerSetup : testing::Test, SpeakerWorld {};

// The first speaker goes the long way round, with a wrong code, a cancelled exit and a change of
// home. The second finds the first in the home and is offered as its partner.
TEST_F(SpeakerSetup, APersonSetsUpOneAndASecondMakesAPairWithIt) {
    // Location services are off, so the first walk has a Location page. It turns them on there,
    // and the second speaker's walk has no such page.
    phone.device.setFact(facts::locationServices, false);
    const SimulatedThing first = bringSpeaker("First");
    walk({{"Start", "Speaker details"}});
    EXPECT_THAT(screen.element("movieView").properties.get("film", ""), testing::EndsWith("connect-engage.movie"));
    ASSERT_TRUE(waitFor("Serial number"));
    screen.savePage("details");
    press("Set Up");

    ASSERT_TRUE(waitFor("VexaPasscode"));
    screen.savePage("speaking");
    world.advance(3s);
    press("Say it again");
    world.advance(3s);
    // The wrong guess must differ from the spoken code, whatever that is: "0000" is typed, or
    // "0001" if the speaker happened to say "0000".
    const std::string code = numberAfter(first, "says the code ");
    *screen.type(code == "0000" ? "0001" : "0000");
    ASSERT_TRUE(waitFor("That code is wrong"));
    screen.savePage("wrong");
    *screen.tap("Close");
    // Closing in the middle of a setup asks first. Cancel must leave the setup as it was, so that
    // the right code is still taken afterwards.
    press("Cancel");
    world.advance(1s);
    *screen.type(code);

    // "Choose Another Home" leads back from the rooms to the homes, so both pickers come twice.
    walk({{"Location", "Turn On"},
          {"HomePickerUI", "Continue"},
          {"RoomPickerUI", "Choose Another Home"},
          {"HomePickerUI", "Continue"},
          {"RoomPickerUI", "Continue"},
          {"PersonalRequests", "Turn On"},
          {"Terms", "Agree"},
          {"ShareSettingsCombined", "Agree"}});
    ASSERT_TRUE(waitFor("VexaWelcome"));
    world.advance(3500ms);
    screen.savePage("words");
    ASSERT_TRUE(waitFor("Do I need an umbrella?"));
    world.advance(1s);
    screen.savePage("examples");
    ASSERT_TRUE(waitFor("DoneUI"));
    press("Done");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), IsEmpty());
    const Dictionary saved = savedBy("First");
    EXPECT_EQ(saved.get("account", ""), "ada@example.com");
    EXPECT_EQ(saved.get("key", ""), wifiKey);
    EXPECT_TRUE(saved.get("personalRequests", false));
    const auto events = metricsEvents();
    // One setup posts two events, here the start and then the end. The end keeps the first status
    // it was given: 301022 comes from a page the user has answered, and the later success does not
    // replace it. The single wrong code above makes badPIN 1.
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].second.get("action", 0), 9);
    EXPECT_EQ(events[1].second.get("error", -1), 301022) << "the first result page counts, also one that is answered";
    EXPECT_EQ(events[1].second.get("badPIN", 0), 1);
    EXPECT_TRUE(events[1].second.get("secured", false));
    EXPECT_TRUE(phone.device.log->contains("R417Setup: Done, ID " + events[1].second.get("sid", "?") + ", RSSI"));

    const SimulatedThing second = bringSpeaker("Second");
    press("Set Up");
    typeCodeOf(second);
    // The first speaker already is in the chosen room, which brings the two stereo pages between
    // the room and the personal requests.
    walk({{"HomePickerUI", "Continue"},
          {"RoomPickerUI", "Continue"},
          {"StereoPairEnable", "Use as a Stereo Pair"},
          {"StereoPairPicker", "Left"},
          {"PersonalRequests", "Not Now"},
          {"Terms", "Agree"},
          {"ShareSettingsCombined", "Agree"}});
    ASSERT_TRUE(waitFor("DoneUI"));
    EXPECT_EQ(savedBy("Second").get("stereo", ""), "left");
    // The default given to `get` is the opposite of the expected value, so an answer that was not
    // saved fails the check too.
    EXPECT_FALSE(savedBy("Second").get("personalRequests", true));
}

// The code can be heard by the phone or typed from a printed label. After a failed hearing the
// user may try again, and then type the code instead.
TEST_F(SpeakerSetup, EachWayToGiveTheCodeHasItsPage) {
    const SimulatedThing hears = bringSpeaker("Hears", {"--code", "audio"});
    walk({{"Start", "Set Up"}, {"AudioPasscode", "Try Again"}});
    ASSERT_TRUE(waitFor("ProgressUI"));
    walk({{"AudioPasscode", "Type a Code"}});
    typeCodeOf(hears);
    ASSERT_TRUE(waitFor("HomePickerUI"));
    endCard();
    // The first speaker must be gone before the next comes, so that the new card belongs to
    // "Label".
    hears.program.kill();

    const SimulatedThing label = bringSpeaker("Label", {"--code", "printed"});
    press("Set Up");
    ASSERT_TRUE(waitFor("AuthUI"));
    const std::string& said = saidBy(label);
    // `rfind` takes the latest code the speaker has said, and 9 is the length of "the code ", so
    // `start` is at the first of the four characters.
    const std::size_t start = said.rfind("the code ") + 9;
    std::string code = said.substr(start, 4);
    // Typed in lower case, to show that the page takes the code however its letters are written.
    for (char& letter : code) letter = static_cast<char>(std::tolower(letter));
    *screen.type(code);
    EXPECT_TRUE(waitFor("HomePickerUI"));
}

TEST_F(SpeakerSetup, TestModesAndFlagsLeadToTheirPages) {
    // `page` is the name of the page on top and `text` a part of its wording. The text tells rows
    // apart that share a page, such as the WiFiError of modes 4, 5 and 15.
    struct Case {
        int mode;
        const char *flags, *page, *text;
    };
    // Flags can be combined: 0x200 leads to Nimbrel2Factor, and 0x240, which adds 0x40, to
    // Nimbrel2FactorTrovel. The last row repeats 0x400 with mode 0, to show that a flag leads to
    // its page without a mode as well.
    const Case cases[] = {
        {2, "-fail", "DoneUI", "-6722"},
        {4, "-nowifi", "WiFiError", "Wi-Fi is needed"},
        {5, "-badwifi", "WiFiError", "sign-in page"},
        {6, "-nonimbrel", "NimbrelError", "Sign in"},
        {7, "-nodxa2", "Nimbrel2Factor", "sign-in codes"},
        {8, "-notrovel", "TrovelError", "store"},
        {9, "-nohome", "DwelloraError", "home"},
        {10, "-nokeychain", "NimbrelError", "keychain"},
        {12, "-audio", "AudioPasscode", "hear"},
        {13, "-vexa", "VexaPasscode", "digits"},
        {14, "-Melodry", "Melodry", "Music"},
        {15, "-WiFiBadEnterprise", "WiFiError", "a firm"},
        {1, "0x2000", "StereoPairEnable", "Living Room"},
        {1, "0x4000", "StereoPairPicker", "Left"},
        {1, "0x10000000", "StereoMultiple", "Speaker 1"},
        {1, "0x240", "Nimbrel2FactorTrovel", "Two"},
        {1, "0x200", "Nimbrel2Factor", "sign-in codes"},
        {1, "0x8000", "NonOwnerHome", "Beach House"},
        {1, "0x10000", "InstallHomeApp", "Home app"},
        {1, "0x20000000", "ResetHome", "reset"},
        {1, "0x20000", "PersonalRequests", "messages"},
        {1, "0x40000", "Terms", "Agree"},
        {1, "0x100000", "VexaWelcome", "Hello"},
        {1, "0x80000", "VexaAskMe", "asking"},
        {1, "0x200000", "ShareSettingsCombined", "ada@example.com"},
        {1, "0x400", "ShareSettingsSplit", "ada.music@example.com"},
        {1, "0x4000000", "Location", "location services"},
        {1, "0x8000000", "VexaEnable", "Hey Vexa"},
        {1, "0x2000000", "WiFiError", "Cabin"},
        {1, "0x40000000", "WiFiError", "Cabin"},
        {1, "0x80000000", "DoneUI", "Continue"},
        {0, "0x400", "ShareSettingsSplit", "ada.music@example.com"},
    };
    std::set<std::string> reached;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.flags);
        startTest(c.mode, c.flags);
        EXPECT_EQ(screen.topPage(), c.page);
        EXPECT_THAT(screen.text(), HasSubstr(c.text));
        // Saves a page under its flag when an earlier row has reached the same page. "-nowifi" is
        // the first to reach WiFiError and is not saved here; "-badwifi" is the second and is.
        if (!reached.insert(c.page).second) screen.savePage(c.flags);
        endCard();
    }
    startTest(1, "0x4000000");
    // The privacy page lies over the one that opened it: Done goes back to Location, which still
    // waits for its answer.
    walk({{"Location", "Location and your privacy"}, {"LocationPrivacy", "Done"}, {"Location", "Not Now"}});
    EXPECT_TRUE(waitFor("HomePickerUI"));
    endCard();
    startTest(1, "0x8000000");
    walk({{"VexaEnable", "Vexa and your privacy"}, {"VexaPrivacy", "Done"}});
    endCard();
    startTest(1, "0x80000000");
    press("Continue");
    EXPECT_TRUE(waitFor("NoP2P"));
    endCard();
    // With this preference the flag that led straight to ShareSettingsCombined above leads to the
    // LiveOn page first.
    phone.device.setPreference("saLiveOnAsk", 1);
    startTest(1, "0x200000");
    walk({{"LiveOn", "Live"}, {"ShareSettingsCombined", "Agree"}});
    endCard();
    // No flags are passed to this run, so 0x20000 must come from the preference. The same flag
    // gave PersonalRequests in the table; on a tablet the page has another name.
    phone.device.setPreference("testParams", "0x20000");
    phone.device.setFact(facts::deviceClass, "tablet");
    startTest(0);
    EXPECT_EQ(screen.topPage(), "PersonalRequestsNonPellix") << "the preference counts too";
}

TEST_F(SpeakerSetup, ATestRunWalksThroughThePagesWithoutASpeaker) {
    phone.diagnose("r417ui");
    walk({{"Start", "Set Up"},
          {"HomePickerUI", "Continue"},
          {"RoomPickerUI", "Continue"},
          {"StereoPairEnable", "Use Separately"},
          {"VexaLanguage", "Continue"},
          {"Terms", "Agree"},
          {"ShareSettingsCombined", "Agree"},
          {"DoneUI", "Done"}});
    world.advance(1s);
    // Here the end is posted before the start, the other way round than with a real speaker, so
    // the indexes below are swapped.
    const auto events = metricsEvents();
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].first, "com.velmar.sharing.HomeSetupSetupDone");
    EXPECT_EQ(events[0].second.get("error", -1), 0);
    EXPECT_EQ(events[1].first, "com.velmar.sharing.HomeSetupSetupStart");
    EXPECT_EQ(events[1].second.get("action", -1), 5);

    // With no speaker to make up a code, the test mode has a fixed one: the first entry is refused
    // and the second leads on.
    startTest(13);
    *screen.type("1234");
    ASSERT_TRUE(waitFor("That code is wrong", 1s));
    *screen.type("7315");
    EXPECT_TRUE(waitFor("HomePickerUI", 1s));
}

// Two things may be asked after "Turn On": whether to use this phone for the location, and whether
// to turn on the assistant. Refusing either leaves personal requests off, but the setup goes on to
// its end.
TEST_F(SpeakerSetup, ForPersonalRequestsThisPhoneMustShareTheLocationAndHaveTheAssistantOn) {
    struct Case {
        const char* meDevice;
        bool voiceAssistant, wakePhrase;
        std::vector<const char*> buttons;
        bool enabled;
    };
    // In the third row both are missing: "Use This Phone" answers the first question, "Turn On"
    // the second, and the requests are on. In the first and fifth rows one of the two assistant
    // settings is on, which is enough for the assistant not to be asked about. The last row asks
    // nothing and leaves the requests off.
    const Case cases[] = {
        {"", false, true, {}, true},
        {"", false, false, {"Don’t Turn On"}, false},
        {"Old Phone", false, false, {"Use This Phone", "Turn On"}, true},
        {"Old Phone", true, false, {"Don’t Turn On"}, false},
        {"none", true, false, {"Use This Phone"}, true},
        {"unreachable", true, false, {}, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.meDevice);
        // Without this the speaker of the round before would still be in the home, and stereo
        // pages would come that the walk does not expect.
        phone.device.setFact(facts::homes, facts::oneEmptyHome());
        phone.device.setFact(facts::meDevice, c.meDevice);
        phone.device.setFact(facts::voiceAssistant, true);  // else the session asks for it
        phone.device.setFact(facts::wakePhrase, c.wakePhrase);
        const SimulatedThing speaker = bringSpeaker("Speaker");
        press("Set Up");
        typeCodeOf(speaker);
        walk({{"HomePickerUI", "Continue"}, {"RoomPickerUI", "Continue"}});
        // Set to the value of the row only now: the session has passed the point where it would
        // ask, and the page that follows is what should see it.
        phone.device.setFact(facts::voiceAssistant, c.voiceAssistant);
        walk({{"PersonalRequests", "Turn On"}});
        for (const char* button : c.buttons) press(button);
        walk({{"Terms", "Agree"}, {"ShareSettingsCombined", "Agree"}, {"DoneUI", "Done"}});
        EXPECT_EQ(savedBy("Speaker").get("personalRequests", !c.enabled), c.enabled);
        speaker.program.kill();
    }
    // The last row was "unreachable", and the setup must not have put this phone in its place.
    EXPECT_EQ(phone.device.run([] { return Facts().get(facts::meDevice); }), "unreachable");
}

TEST_F(SpeakerSetup, TheTermsAreReadAndLeavingThemAsksWhetherToEndTheSetup) {
    phone.device.setFact(facts::accountMustAcceptTerms, true);
    phone.device.setFact(facts::homes, facts::oneEmptyHome());
    const SimulatedThing speaker = bringSpeaker("Speaker");
    press("Set Up");
    typeCodeOf(speaker);
    walk({{"HomePickerUI", "Continue"}, {"RoomPickerUI", "Continue"}, {"PersonalRequests", "Not Now"}});
    // With terms that must be accepted, Agree has to fetch them first, which fails here. Disagree
    // then asks about leaving, and Cancel must lead back to the page of the terms. From there the
    // second try, by reading them, can still be agreed to.
    walk({{"Terms", "Agree"}, {"could not be fetched", "Disagree"}, {"Exit the setup?", "Cancel"}});
    world.advance(1s);
    EXPECT_EQ(screen.topPage(), "Terms");
    walk({{"Terms", "Read the terms"}, {"could not be fetched", "Agree"}});
    EXPECT_TRUE(waitFor("ShareSettingsCombined"));
}

TEST_F(SpeakerSetup, TermsThatAreSlowToLoadAreAskedForOnce) {
    MemoryNetwork network(world.engine);
    phone.device.publishInEachProgram<Network>(network.host("phone"));
    // The server takes the request and gives no answer, so the page stays in its loading state
    // instead of failing at once.
    network.setIgnoring("accounts", true);
    *AccountServerBag(phone.device.device).setServer({"https://accounts", ""});
    startTest(1, "0x40000");
    press("Read the terms");
    EXPECT_TRUE(screen.shows("Loading…"));
    screen.savePage("loading");
    // While the terms load neither button can be tapped, so a second request cannot be started
    // beside the first.
    EXPECT_FALSE(screen.tap("Read the terms"));
    EXPECT_FALSE(screen.tap("Agree"));
    // Long enough for the request to be given up. After that the buttons must work again, as the
    // `press` of Agree below shows.
    world.advance(20s);
    EXPECT_TRUE(screen.shows("could not be fetched"));
    press("Disagree");
    press("Cancel");
    press("Agree");
    // Ends the card while `network` still exists: it is a local of this test and is destroyed
    // before the phone of the fixture.
    endCard();
}

// Two things can lie over a page: the message about the terms and the question about leaving.
// Either must go by itself when the speaker is lost, or it would cover the page that reports the
// loss.
TEST_F(SpeakerSetup, WhatLiesOverThePagesGoesWhenTheSpeakerIsLost) {
    for (const bool readsTerms : {false, true}) {
        phone.device.setFact(facts::homes, facts::oneEmptyHome());
        const SimulatedThing speaker = bringSpeaker("Speaker");
        press("Set Up");
        typeCodeOf(speaker);
        ASSERT_TRUE(waitFor("HomePickerUI"));
        if (readsTerms)
            walk({{"HomePickerUI", "Continue"},
                  {"RoomPickerUI", "Continue"},
                  {"PersonalRequests", "Not Now"},
                  {"Terms", "Read the terms"}});
        else
            press("Close");
        const char* above = readsTerms ? "could not be fetched" : "Exit the setup?";
        ASSERT_TRUE(waitFor(above));
        speaker.program.kill();
        ASSERT_TRUE(waitFor("It does not answer"));
        world.advance(1s);
        EXPECT_FALSE(screen.shows(above));
        press("OK");
        // After OK nothing may be left on the screen, neither the card nor what lay over it.
        world.advance(1s);
        EXPECT_THAT(screen.alerts(), IsEmpty());
    }
}

TEST_F(SpeakerSetup, AFailureOfTheSpeakerEndsWithThePageOfItsStatus) {
    struct Case {
        const char *status, *page, *text;
    };
    const Case cases[] = {
        {"301020", "WiFiError", "cannot use this network"}, {"301021", "WiFiError", "“Cabin”"},
        {"301027", "NimbrelError", "needs attention"},      {"-71163", "ResetHome", "reset"},
        {"301015", "DoneUI", "Setup failed (301015)"},
    };
    // Each status goes to the speaker as text, and the same text is compared with the error of the
    // latest usage event. So -71163 must show the ResetHome page and also be logged as -71163.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.status);
        const SimulatedThing speaker = bringSpeaker("Speaker", {"--fail", c.status, "--at", "60"});
        press("Set Up");
        ASSERT_TRUE(waitFor(c.page));
        EXPECT_THAT(screen.text(), HasSubstr(c.text));
        screen.savePage(c.status);
        EXPECT_THAT(screen.text(), Not(HasSubstr("screen awake")));
        EXPECT_EQ(std::to_string(metricsEvents().back().second.get("error", std::int64_t{0})), c.status);
        endCard();
        speaker.program.kill();
    }
}

// The button does not open the settings at once: the session first ends with a page of its own,
// and the URL is opened after OK has closed the card.
TEST_F(SpeakerSetup, WhenWiFiMustBeMendedTheSettingsOpenOnceTheCardHasGone) {
    phone.device.setFact(facts::wifiNetwork, "");
    bringSpeaker("Speaker");
    press("Set Up");
    walk({{"WiFiError", "Open Wi-Fi Settings"}});
    ASSERT_TRUE(waitFor("OK"));
    EXPECT_THAT(openedURLs(), IsEmpty());
    press("OK");
    world.advance(2s);
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_THAT(openedURLs(), ElementsAre("settings:page=WIFI"));
    // The speaker has been near the whole time, so once the network is back it must be offered
    // without being brought again.
    connectWiFi(phone.device);
    EXPECT_TRUE(waitFor("Set Up")) << "it is offered again";
}

TEST_F(SpeakerSetup, TheCardClosesWhenAnotherDeviceSetsUpTheSpeakerUnlessItIsInUse) {
    for (const bool isInUse : {false, true}) {
        const SimulatedThing speaker = bringSpeaker("Speaker");
        ASSERT_TRUE(waitFor("Speaker details"));
        // Opening the details and hiding them again counts as use, although the card is back on
        // its start page.
        if (isInUse) walk({{"Start", "Speaker details"}, {"Serial number", "Hide details"}});
        speaker.type("done");
        world.advance(5s);
        // A card nobody touched goes away by itself; one in use stays up.
        EXPECT_EQ(screen.alerts().empty(), !isInUse);
        speaker.program.kill();
    }
    // The first event is from the first round, whose card closed by itself.
    EXPECT_EQ(metricsEvents().at(0).second.get("action", 0), 16);
}

TEST_F(SpeakerSetup, OneThatStartsByItselfDoesSoOnceAndQuietly) {
    raise(speakerCard,
          {{"deviceIdentifier", "6F1D0C5E-0000-4000-8000-000000000001"}, {"autoStart", true}, {"osVersion", 11}});
    *screen.tapBeside();
    // The result is ignored because the button may have gone already: the card starts by itself.
    // The count of "Start button" below shows that this tap does not start the setup a second
    // time.
    std::ignore = screen.tap("Set Up");
    // The failure page puts the status in brackets, so this text matches a negative one.
    EXPECT_TRUE(waitFor(" (-")) << "there is no such speaker";
    EXPECT_EQ(phone.device.log->count("Start button"), 1);
    EXPECT_EQ(phone.device.log->count("Sound: "), 0);
}

// From the start page the ways out are tried as they are. Once the setup runs, the listed ones
// must not close the card by accident.
TEST_F(SpeakerSetup, EveryWayOut) {
    expectEveryWayOut({.className = speakerCard, .userInfo = {{"osVersion", 11}, {"colorCode", 1}}});
    expectEveryWayOut({.className = speakerCard,
                       .userInfo = {{"deviceIdentifier", "00000000-0000-0000-0000-00000000000D"}},
                       .walk = [&] { press("Set Up"), world.advance(1s); },
                       .ignored = {WayOut::closeButton, WayOut::tapBeside, WayOut::swipe, WayOut::homeButton}});
}

// A plain TEST, as each seed needs a world of its own. The world and the random steps both come
// from the seed, so a failing run can be repeated from the number in its trace.
TEST(SpeakerSetupInAnyOrder, SuccessIsShownOnlyWhenTheSpeakerHasTheSettings) {
    const Seeds seeds(10);
    std::set<std::string> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        SpeakerWorld w(seed);
        std::mt19937_64 random(seed);
        const auto oneIn = [&](unsigned count) { return random() % count == 0; };
        // From 10 to 59. Losing the speaker and closing the card each have a chance of one in
        // `patience` per step, so over 80 steps that is about eight times at 10 and between one
        // and two at 59. Some runs are broken off early and others get to the end.
        const unsigned patience = 10 + random() % 50;
        const SimulatedThing speaker = w.bringSpeaker("Speaker");
        ASSERT_TRUE(w.waitFor("Set Up"));

        std::string end = "closed";
        for (int step = 0; step < 80 && !w.screen.alerts().empty(); ++step) {
            // The promise under test: when the card says that the speaker is ready, the speaker
            // must already have saved its settings.
            if (w.screen.shows("Your speaker is ready") || w.screen.topPage() == "VexaAskMe") {
                EXPECT_FALSE(w.savedBy("Speaker").empty());
                end = "ready";
            } else if (w.screen.shows(" (-")) {
                end = "failed";
            }
            if (oneIn(patience)) speaker.program.kill();
            if (oneIn(patience)) std::ignore = w.screen.tap("Close");
            // A drag may be held through several steps, since it is let go in only about one step
            // of three. Pages can change under the finger meanwhile.
            if (oneIn(20)) std::ignore = w.screen.drag(60);
            if (oneIn(3)) std::ignore = w.screen.drop();
            if (w.screen.topPage() == "VexaPasscode")
                std::ignore = w.screen.type(oneIn(3) ? "0000" : w.numberAfter(speaker, "says the code "));
            // The first of these buttons that can be tapped ends the loop, so the order matters.
            // An exit question is answered with Cancel or with "Exit Setup" at even odds, and now
            // and then "Choose Another Home" takes the place of "Done".
            for (const char* button : {oneIn(2) ? "Cancel" : "Exit Setup", "Set Up", "Agree", "Not Now", "Continue",
                                       oneIn(9) ? "Choose Another Home" : "Done", "OK"})
                if (w.screen.tap(button)) break;
            w.world.advance(1ms * (random() % 3000));
        }
        ends.insert(end);
        // Lets go of a drag that may still be held, then asks a card that is still up to close.
        // Whatever the steps were, nothing may be left behind and the usage events must be one
        // pair.
        std::ignore = w.screen.drop();
        w.phone.device.post("com.velmar.sharing.ProxCard.dismiss");
        w.world.advance(2s);
        EXPECT_THAT(w.leftovers(), IsEmpty());
        EXPECT_EQ(w.metricsEvents().size(), 2u) << "one start and one end";
        speaker.program.kill();
        // A further speaker must still be offered after a run that ended in any of these ways.
        w.bringSpeaker("Next");
        EXPECT_TRUE(w.waitFor("Set Up"));
    }
    // A few seeds may miss one of the three ends, so the full set is asked for only when enough of
    // them run.
    if (seeds.enoughForAllEnds) {
        EXPECT_THAT(ends, testing::UnorderedElementsAre("closed", "failed", "ready"));
    }
}

}  // namespace
