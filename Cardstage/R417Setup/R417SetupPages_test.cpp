/*
 * Looks closely at single pages of the speaker's card: what they highlight, when their texts
 * change, and what they pass on to the speaker. Most tests reach their page by a test flag or by a
 * full walk with a simulated speaker. Two work from inside a program instead: one calls the card's
 * controller on its own queue, the other makes a progress page without a card. Texts and
 * highlights are read as properties of the elements on the screen.
 */
#include "Cardstage/R417Setup/R417SetupProgressViewController.h"
#include "Cardstage/R417Setup/TestSpeakerWorld.h"
#include "platform/contacts/ContactStore.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Pagebook.h"
#include "vuvidir/nearby/SessionTypes.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

using testing::HasSubstr;

struct SpeakerPages : testing::Test, SpeakerWorld {};

// The home can be picked in the list, but Continue leads to an explanation instead of the rooms,
// and its OK ends the card.
TEST_F(SpeakerPages, AHomeOfSomebodyElseCannotBeChosen) {
    startTest(1);
    *screen.tap("Beach House");
    *screen.tap("Continue");
    EXPECT_EQ(screen.topPage(), "NonOwnerHome");
    EXPECT_THAT(textOf("infoLabel"), HasSubstr("“Beach House”"));
    *screen.tap("OK");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), testing::IsEmpty());
}

TEST_F(SpeakerPages, TheChosenSideIsHighlighted) {
    startTest(0, "0x4000");  // nobody waits for the answer
    const auto isHighlighted = [&](const char* button) {
        return screen.element(button).properties.get("highlighted", false);
    };
    *screen.tap("Left");
    // Both buttons are checked after each tap: choosing the other side must also take the
    // highlight from the first.
    EXPECT_TRUE(isHighlighted("leftButton") && !isHighlighted("rightButton"));
    screen.savePage("left");
    *screen.tap("Right");
    EXPECT_TRUE(isHighlighted("rightButton") && !isHighlighted("leftButton"));
}

// The room already has two speakers, so the user must say which one becomes the partner. The setup
// itself runs with a third, "New".
TEST_F(SpeakerPages, OneOfSeveralSpeakersMakesThePairAndCanBeHeardFirst) {
    const Uuid porch{{1}}, kitchen{{2}};
    phone.device.setFact(
        facts::homes,
        *json::read(formatText(
            R"([{"name": "My Home", "rooms": [{"name": "Den", "speakers": [{"name": "Old", "identifier": "%s", "colour": 1},
            {"name": "Loud", "identifier": "%s", "colour": 2}]}]}])",
            porch, kitchen)));
    // Of the two in the room just this one gets a device that can be reached. It has the user's
    // account, and its identifier is the one listed for "Loud" in the home.
    TestDevice& loud = addDevice("Loud", {.account = "ada@example.com"});
    loud.setFact(facts::dwelloraID, kitchen.text());
    int identified = 0;
    TestProgram& program = loud.client();
    // An empty place is kept in the program first and filled inside `run`, so that the client is
    // made within its own program and lives on after the block.
    auto& client = program.keep(std::unique_ptr<AffinorLinkClient>());
    program.run([&] {
        client = std::make_unique<AffinorLinkClient>();
        client->registerRequestID(AffinorRequestIDIdentify, {}, [&](const auto&, const auto&, const auto& respond) {
            ++identified;
            respond(Dictionary(), {}, {});
        });
        client->activateWithCompletion([](const Error&) {});
    });

    const SimulatedThing speaker = bringSpeaker("New");
    press("Set Up");
    typeCodeOf(speaker);
    walk({{"HomePickerUI", "Continue"}, {"RoomPickerUI", "Den"}, {"RoomPickerUI", "Continue"}});
    ASSERT_TRUE(waitFor("StereoMultiple"));
    EXPECT_FALSE(screen.tap("identifyButton")) << "the old one is out of reach";
    *screen.tap("Loud");
    *screen.tap("identifyButton");
    world.advance(1s);
    EXPECT_EQ(identified, 1);

    // The sound was a trial; Continue is what takes "Loud" as the partner. The saved counterpart
    // must therefore be the identifier of "Loud", not that of "Old", which is first in the list.
    walk({{"StereoMultiple", "Continue"}, {"Den speakers", "Use as a Stereo Pair"}, {"StereoPairPicker", "Right"}});
    walk({{"PersonalRequests", "Not Now"}, {"Terms", "Agree"}, {"ShareSettingsCombined", "Agree"}, {"DoneUI", "Done"}});
    EXPECT_EQ(savedBy("New").get("stereo", ""), "right");
    EXPECT_EQ(savedBy("New").get("counterpart", ""), kitchen.text());
}

// A second prompt for the code may come while another page is on top. The code page must then come
// back to the front and show that the code was wrong.
TEST(SpeakerPrompts, BringThePageOfTheCodeForward) {
    // Both are declared before the world, whose factory writes to them, and so they outlive it.
    // The pointer to the card is weak, so the test does not keep the card alive.
    std::shared_ptr<Queue> queue;
    std::weak_ptr<R417SetupMainController> card;
    CardWorld w({{"Speaker", [&] {
                      const auto made = std::make_shared<R417SetupMainController>();
                      queue = Program::current().mainQueue;
                      card = made;
                      return made;
                  }}});
    w.raise("Speaker");
    // Runs on the main queue of the card's program. The three calls share one block, so nothing
    // else on that queue comes between them.
    queue->async([&] {
        const auto main = card.lock();
        main->showAuthUIWithFlags(0, -1);
        main->showProgressUI();
        main->showAuthUIWithFlags(SFPINFlagWrong, -1);
    });
    w.world.advance(1s);
    EXPECT_EQ(w.screen.topPage(), "AuthUI");
    EXPECT_TRUE(w.screen.shows("That code is wrong"));
}

// The text of a step that takes its time shows only when no other follows within 3 s.
TEST_F(SpeakerPages, ASlowStepIsNamedAndAQuickOneIsNot) {
    auto& page = phone.app.keep(std::shared_ptr<R417SetupProgressViewController>());
    phone.app.run([&] {
        ui::Bundle::setMain("Cardstage");
        page = ui::Pagebook("R417Setup-r417").instantiate<R417SetupProgressViewController>("ProgressUI", true);
    });
    // Sends one event, lets `wait` pass and returns the text that is then shown. The time adds up
    // over the calls below.
    const auto textAfter = [&](std::uint32_t event, Duration wait) {
        phone.app.run([&] { page->handleProgressEvent(event); });
        world.advance(wait);
        return phone.app.run([&] { return ui::Label(page->page, "progressLabel").text(); });
    };
    // The first text shows at once. The second step is followed by another after 2.9 s, just short
    // of the 3 s, so its name does not appear. The last has its 3 s in full and is named.
    EXPECT_EQ(textAfter(SFSetupEventWiFiStart, 0s), "Joining Wi-Fi…");
    EXPECT_EQ(textAfter(SFSetupEventCheckingNimbrel, 2900ms), "Joining Wi-Fi…");
    EXPECT_EQ(textAfter(SFSetupEventActivationStart, 9s), "Activating…");
    EXPECT_EQ(textAfter(SFSetupEventCheckingMelodry, 3s), "Checking your music…");
}

TEST_F(SpeakerPages, TheSpeakerGreetsTheUserAndItsWordsAppearOneByOne) {
    // The name in the greeting comes from the phone's own contacts. The contact has to be saved
    // before it can be made the user's card.
    phone.device.run([] {
        ContactStore contacts;
        *contacts.save(Contact{.identifier = "me", .givenName = "Ada"});
        *contacts.setMeCard("me");
    });
    const SimulatedThing speaker = bringSpeaker("Speaker");
    press("Set Up");
    typeCodeOf(speaker);
    walk({{"HomePickerUI", "Continue"},
          {"RoomPickerUI", "Continue"},
          {"PersonalRequests", "Not Now"},
          {"Terms", "Agree"},
          {"ShareSettingsCombined", "Agree"}});
    // Looks every 100 ms, for at most 10 s, to catch the tick soon after it appears and before the
    // next page replaces it.
    for (int step = 0; step < 100 && screen.element("progressDoneImage").kind.empty(); ++step) world.advance(100ms);
    EXPECT_EQ(screen.topPage(), "ProgressUI");
    EXPECT_EQ(textOf("progressLabel"), "") << "a tick is in its place";
    screen.savePage("done");
    ASSERT_TRUE(waitFor("Hello, Ada"));
    ASSERT_TRUE(waitFor("Try asking me"));
    // The length of the longest stretch in the accent colour in either label, or 0 if there is
    // none. Taking the longest works whichever of the two labels is being filled.
    const auto revealed = [&] {
        std::size_t most = 0;
        for (const char* label : {"vexaLabel1", "vexaLabel2"})
            for (const Value& range : screen.element(label).properties.get("ranges", Array()))
                if (const Dictionary* words = range.as<Dictionary>(); words->get("color", "") == "accent")
                    most = std::max(most, words->get("length", std::size_t{0}));
        return most;
    };
    // Nothing is coloured at first, a part after 0.8 s, and more half a second later: the words
    // come gradually, not all at once.
    EXPECT_EQ(revealed(), 0u);
    world.advance(800ms);
    const std::size_t some = revealed();
    EXPECT_GT(some, 0u);
    world.advance(500ms);
    EXPECT_GT(revealed(), some);
    screen.savePage("words");
    ASSERT_TRUE(waitFor("DoneUI"));
}

TEST_F(SpeakerPages, FourExamplesComeOneByOneAndANetworkWithoutPeersIsExplained) {
    startTest(0, "0x80000");
    // Plays a request to the speaker by posting the notification with its command, then gives the
    // page a second to show the example.
    const auto play = [&](const char* command) {
        phone.app.run([&] {
            DistributedCenter::current()->post("com.velmar.sharing.VexaAskMeTest", {},
                                               Dictionary{{"command", command}});
        });
        world.advance(1s);
    };
    // Done cannot be tapped before the first example has come.
    EXPECT_FALSE(screen.tap("doneButton"));
    // "nonsense" is put between real commands to show that the examples after it still come.
    for (const char* command : {"news", "nonsense", "clock", "home", "weatherc", "music"}) play(command);
    for (const char* words :
         {"“What is in the news?”", "“Wake me at seven”", "“Turn on the lights”", "“Do I need an umbrella?”"})
        EXPECT_TRUE(screen.shows(words)) << words;
    screen.savePage("examples");
    *screen.tap("Done");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), testing::IsEmpty());

    startTest(0, "0x80000000");
    *screen.tap("Continue");
    // The explanation names the network the phone is on. Opening the article leaves the card up,
    // so Done is still there to close it.
    EXPECT_THAT(textOf("infoLabel"), HasSubstr("“Cabin”"));
    *screen.tap("Learn more");
    EXPECT_THAT(openedURLs(), testing::ElementsAre("https://support.velmar.com/speaker/peer-to-peer"));
    *screen.tap("Done");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), testing::IsEmpty());
}

}  // namespace
