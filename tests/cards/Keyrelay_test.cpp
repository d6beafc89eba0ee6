/*
 * Plays both sides of text entry and password requests between a phone and a box, and checks what
 * each of them sees. A box is either a device with text fields of RemoteWorld, or a scripted thing
 * that asks for a password and prints how it fares. A test makes one of them ask, opens the
 * notification that this raises, lets simulated time pass, acts on the screen, and reads the
 * field's events or the box's output. As the tests advance the time themselves, they can check
 * delays to the millisecond.
 */
#include "keyrelay/Keyrelay.h"

#include <regex>

#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"
#include "platform/apps/SavedPasswords.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/cards/CardWorld.h"
#include "tests/setup-agents/RemoteWorld.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;
using Field = RemoteWorld::Field;

// A phone whose notifications open, and a box of its account that takes text.
struct KeyrelayWorld : CardWorld {
    // The password saved here is the one that the picker offers for films.example, and that the
    // tests look for at the box.
    explicit KeyrelayWorld(std::uint64_t seed = 0)
        : CardWorld(passwordPickerCards(), seed, {.account = kim}, {addRemoteAgentRows}) {
        phone.device.setPreference("rafRequiresProx", 0);
        phone.device.setPreference("rafRateLimitDisabled", 1);
        phone.device.run([] { *savePassword("films.example", "ada", "correct horse"); });
    }

    // A whole device of the same account, for text fields; askingBox() gives a scripted one that
    // asks for a password by itself.
    TestDevice& addBox() { return addConveyd("Box", {"tv-box", kim}, {addRemoteAgentRows}); }
    SimulatedThing askingBox(const std::string& name = "Films") {
        return simulate(phone, {"tv-box", "--name", name, "--ask-password", "https://films.example"});
    }

    // Just opened: its page may still change.
    void openNotification() {
        // Waits up to 100 times 100 ms, so 10 s; at(0) needs a notification to have come by then.
        for (int count = 0; count < 100 && screen.notifications().empty(); ++count) world.advance(100ms);
        const auto number = screen.notifications().at(0).get("number", std::uint64_t{0});
        *screen.perform([&](auto& home, auto done) { home.openNotification(number, done); });
    }
    // The second outlasts the 400 ms of the Start page, which the first test measures.
    void openNotificationAndReach(std::string_view page) {
        openNotification();
        world.advance(1s);
        EXPECT_EQ(screen.topPage(), page);
    }
    bool isOpen() { return screen.shows("NotificationHead"); }

    // Installed on phone, which the base class has made by then; kept so that tests can ask
    // whether the program still runs.
    TestProgram& keyrelay = phone.device.install(builtManifest("com.velmar.Keyrelay"), startKeyrelay);
};

struct Keyrelay : testing::Test, KeyrelayWorld {};

TEST_F(Keyrelay, TypesIntoASecretFieldOfWhichNoLetterEverShows) {
    TestDevice& box = addBox();
    Field field = RemoteWorld::addField(box, {.prompt = "Password", .secureTextEntry = true});
    // Text that was there before the notification opened must show as four bullets, one to a
    // letter.
    field.run([](auto& local) { local.setText("old-"); });
    openNotification();
    EXPECT_EQ(screen.topPage(), "Start");
    // Start must last exactly 400 ms: still there at 399, gone one later.
    world.advance(399ms);
    EXPECT_EQ(screen.topPage(), "Start");
    world.advance(1ms);
    EXPECT_EQ(screen.topPage(), "Keyboard");
    EXPECT_EQ(textOf("textField"), "••••");
    EXPECT_EQ(screen.element("textField").properties.at("placeholder"), "Password");

    // The second letter takes two bytes in UTF-8 and must reach the field whole.
    for (const char* letter : {"h", "é"}) *screen.type(letter);
    *screen.pressReturn();
    world.advance(1s);
    EXPECT_THAT(field.takeEvents(), ElementsAre("old-", "old-h", "old-hé", "return"));
    *screen.pressBackspace();
    // Text set at the box replaces what the phone shows, and stays hidden: five letters, five
    // bullets.
    field.run([](auto& local) { local.setText("there"); });
    EXPECT_EQ(textOf("textField"), "•••••");
    // The secret text must not reach the phone's log either.
    EXPECT_EQ(phone.device.log->count("old-"), 0);
}

TEST_F(Keyrelay, TheKeyboardIsTheOneThatTheFieldWants) {
    TestDevice& box = addBox();
    // In these rows a digit pad gets "Done" whatever the return key, as 5 with 6 shows; the other
    // keyboards get a button only for return key 6.
    const struct {
        std::int64_t keyboardType, returnKeyType;
        bool hasPad;
        const char* button;
    } cases[] = {
        {0, 0, false, ""},    {0, 6, false, "Search"}, {7, 2, false, ""},    {4, 0, true, "Done"},
        {5, 6, true, "Done"}, {8, 0, true, "Done"},    {9, 0, true, "Done"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(formatText("%d, %d", c.keyboardType, c.returnKeyType));
        Field field = RemoteWorld::addField(
            box, {.title = "Channel", .keyboardType = c.keyboardType, .returnKeyType = c.returnKeyType});
        openNotificationAndReach("Keyboard");
        const Dictionary& properties = screen.element("textField").properties;
        EXPECT_EQ(properties.get("accessory", ""), c.button);
        EXPECT_EQ(properties.get("digits", false), c.hasPad);
        EXPECT_EQ(properties.get("placeholder", ""), "Channel");
        *screen.type("a4");
        // A pad takes the digit and drops the letter: "a4" leaves "4".
        EXPECT_EQ(textOf("textField"), c.hasPad ? "4" : "a4");
        if (c.keyboardType == 4) screen.savePage("number");
        if (c.returnKeyType == 6 && !c.hasPad) screen.savePage("search");
        if (*c.button) {
            *screen.tap(c.button);
            world.advance(1s);
            EXPECT_EQ(field.takeEvents().back(), "return");
        }
        // Clears this case's notification away, so that the next one opened belongs to the next
        // field.
        field.kill();
        world.advance(3s);
        EXPECT_THAT(screen.notifications(), IsEmpty());
    }
}

TEST_F(Keyrelay, ClosesASecondAfterTheFieldWasLeftUnlessAnotherIsEntered) {
    TestDevice& box = addBox();
    Field field = RemoteWorld::addField(box, {.prompt = "Password", .secureTextEntry = true});
    field.run([](auto& local) { local.setText("secret"); });
    openNotificationAndReach("Keyboard");
    field.kill();
    // Within the second of grace the page keeps the text of the field that went, and a new field
    // can take over the open notification.
    world.advance(900ms);
    EXPECT_EQ(textOf("textField"), "••••••");
    field = RemoteWorld::addField(box);
    world.advance(5s);
    EXPECT_TRUE(isOpen());
    // This field has neither prompt nor title, so the placeholder names the kind of device
    // instead.
    EXPECT_EQ(screen.element("textField").properties.at("placeholder"), "Text for the TV box");
    *screen.type("a");
    EXPECT_THAT(field.takeEvents(), ElementsAre("a"));

    field.kill();
    // Looks 900 ms and 1100 ms after the field went, on either side of the second.
    world.advance(900ms);
    EXPECT_TRUE(isOpen());
    world.advance(200ms);
    EXPECT_FALSE(isOpen());
    // With nothing left to show, the program itself must also have ended by now.
    world.advance(31s);
    EXPECT_FALSE(keyrelay.running());
}

TEST_F(Keyrelay, GivesABoxAPasswordAfterItsPINAndAgainWithoutOne) {
    const SimulatedThing box = askingBox();
    openNotificationAndReach("AuthEntry");
    // Chooses a code that is surely wrong: "0000", or "0001" if the PIN happens to be "0000".
    const std::string pin = numberAfter(box, "shows the PIN ");
    *screen.type(pin == "0000" ? "0001" : "0000");
    ASSERT_TRUE(waitFor("That code is wrong"));
    screen.savePage("wrong");
    // By now the wrong digits must be cleared, so that the PIN starts in an empty field.
    world.advance(700ms);
    EXPECT_EQ(textOf("passcodeField"), "");

    *screen.type(pin);
    EXPECT_EQ(screen.element("checkmarkView").properties.get("alpha", 1.0), 1);
    screen.savePage("paired");
    // The checkmark stays up for a moment before the notification makes way for the picker, which
    // is a card of its own.
    EXPECT_TRUE(isOpen());
    world.advance(400ms);
    EXPECT_FALSE(isOpen());
    ASSERT_TRUE(waitFor("Send Password"));
    *screen.tap("Send Password");
    world.advance(1s);
    EXPECT_THAT(saidBy(box), HasSubstr("got the user \"ada\" and the password \"correct horse\""));
    // Four digits can also come up by chance, in the numbers that the log gives to other things.
    const std::regex numbers(R"(\n\S+|process \d+|:\d+|Session \d+|[-0-9A-F]{36}|0x[0-9a-f]+)");
    // The line break put in front lets the first line's opening word match the pattern as those of
    // later lines do.
    const std::string log = std::regex_replace("\n" + phone.device.log->text(), numbers, "");
    EXPECT_THAT(log, AllOf(HasSubstr("PIN entered"), Not(HasSubstr(pin)), Not(HasSubstr("horse"))));

    box.program.kill();
    phone.turnScreenOffAndOn();
    // The box has paired by now, so opening its notification leads to the picker without a PIN,
    // and Cancel there sends the box an error.
    const SimulatedThing same = askingBox();
    openNotification();
    world.advance(1s);
    EXPECT_FALSE(isOpen());
    EXPECT_THAT(screen.notifications(), IsEmpty());
    *screen.tap("Cancel");
    world.advance(1s);
    const std::string said = saidBy(same);
    EXPECT_THAT(said, AllOf(HasSubstr("-6723"), Not(HasSubstr("PIN"))));
    // Equal first and last places mean that the words do not come twice.
    EXPECT_EQ(said.find("got no password"), said.rfind("got no password"));
    EXPECT_THAT(screen.alerts(), IsEmpty());
}

TEST_F(Keyrelay, AnOpenNotificationGoesOnAfterAShortRadioGap) {
    TestDevice& box = addBox();
    // Turns Bluetooth off or cuts the phone off for 2 s, then restores both, whichever it was.
    // ASSERT_TRUE leaves only the lambda, not the test.
    const auto gap = [&](int way) {
        if (way == 0) phone.device.setFact(facts::bluetooth, false);
        if (way == 1) cut(phone.device);
        world.advance(2s);
        EXPECT_TRUE(isOpen());
        phone.device.setFact(facts::bluetooth, true);
        joinAll();
        world.advance(5s);
        ASSERT_TRUE(isOpen());
    };
    for (const int way : {0, 1}) {
        SCOPED_TRACE(way);
        Field field = RemoteWorld::addField(box);
        openNotificationAndReach("Keyboard");
        gap(way);
        *screen.type("a");
        world.advance(1s);
        EXPECT_THAT(field.takeEvents(), ElementsAre("a"));
        field.kill();
        world.advance(3s);
        EXPECT_THAT(screen.notifications(), IsEmpty());

        // The second round takes a new name, since a box that has already paired would not show a
        // PIN again.
        const SimulatedThing asking = simulate(
            phone, {"tv-box", "--name", way == 0 ? "Films" : "Series", "--ask-password", "https://films.example"});
        openNotificationAndReach("AuthEntry");
        gap(way);
        *screen.type(numberAfter(asking, "shows the PIN "));
        world.advance(1s);
        ASSERT_TRUE(waitFor("Send Password"));
        *screen.tap("Send Password");
        world.advance(1s);
        EXPECT_THAT(saidBy(asking), HasSubstr("the password \"correct horse\""));
        asking.program.kill();
        phone.turnScreenOffAndOn();
    }
}

TEST_F(Keyrelay, TheBoxHearsWhenTheNotificationIsLeftAndTheNotificationWhenTheBoxStopsAsking) {
    const SimulatedThing box = askingBox();
    openNotificationAndReach("AuthEntry");
    *screen.tap("Close");
    world.advance(1s);
    EXPECT_THAT(saidBy(box), HasSubstr("hides the PIN"));

    // Closing has not used up the request: the notification opens once more, and goes when the box
    // itself stops asking.
    openNotificationAndReach("AuthEntry");
    box.type("cancel");
    world.advance(2s);
    EXPECT_FALSE(isOpen());
}

TEST_F(Keyrelay, AnOpenKeyboardGivesWayToAPasswordForTheSameBox) {
    TestDevice& box = addBox();
    phone.device.setPreference("rafAllowPairedTV", 1);
    Field field = RemoteWorld::addField(box);
    openNotificationAndReach("Keyboard");
    // Asks from the same box that has the field, so the picker must replace the keyboard and not
    // come on top of it.
    auto asker = RemoteWorld::appWith<SFRemoteAutoFillService>(box);
    asker.run([](SFRemoteAutoFillService& service) {
        service.context.urlString = "https://films.example";
        service.activateWithCompletion({});
    });
    ASSERT_TRUE(waitFor("Send Password"));
    EXPECT_FALSE(isOpen());
    EXPECT_THAT(screen.notifications(), IsEmpty());
}

TEST_F(Keyrelay, TrialsNeedNoDevice) {
    const auto open = [&](const char* word, const char* page) {
        phone.diagnose(word);
        openNotificationAndReach(page);
    };
    open("kbpost", "Keyboard");
    *screen.type("a");
    EXPECT_EQ(textOf("textField"), "a");
    screen.savePage("trial");
    // Far longer than the second after which a keyboard whose field has gone would close.
    world.advance(20s);
    EXPECT_TRUE(isOpen());
    *screen.tap("Close");
    phone.diagnose("kbremove");

    open("afui", "AuthEntry");
    *screen.type("1234");
    world.advance(250ms);
    EXPECT_TRUE(screen.shows("That code is wrong"));
    // The same pause as after a wrong PIN from a box, for the digits to be cleared before the next
    // code.
    world.advance(700ms);
    *screen.type("7315");
    world.advance(1s);
    EXPECT_EQ(screen.element("checkmarkView").properties.get("alpha", 1.0), 1);
}

// The seed decides the order of tasks, when the user types the PIN, and who goes how and when.
TEST(KeyrelayInAnyOrder, NothingStaysAndTheBoxHearsOneOutcome) {
    const Seeds seeds(12);
    int pickers = 0;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        KeyrelayWorld all(seed);
        // One seed drives both the world and the choices below, so the seed named in the trace is
        // enough to repeat a failure.
        Random random(seed);
        const SimulatedThing box = all.askingBox();
        all.openNotification();
        // Two ways to go on the phone and two at the box, which is either told to cancel or killed
        // without a word.
        const Task ends[] = {[&] { std::ignore = all.screen.tap("Close"); }, [&] { *all.screen.pressHomeButton(); },
                             [&] { box.type("cancel"); }, [&] { box.program.kill(); }};
        // The result is dropped, since the PIN page may already be gone when the digits come.
        std::vector<Task> steps{[&] { std::ignore = all.screen.type(all.numberAfter(box, "shows the PIN ")); },
                                ends[random.below(std::size(ends))]};
        // In about one run of three the leaving comes before the PIN.
        if (random.below(3) == 0) std::swap(steps[0], steps[1]);
        for (const Task& step : steps) {
            all.world.advance(random.below(1500) * 1ms);
            step();
        }
        all.world.advance(30s);
        EXPECT_FALSE(all.isOpen());
        // Counted so that the check after the loop fails if no seed got as far as the picker,
        // which would leave that path untried.
        pickers += all.phone.device.log->contains("(PasswordPickerMainController) is shown");
        *all.screen.pressHomeButton();
        all.world.advance(40s);
        EXPECT_THAT(all.leftovers(), IsEmpty());
        EXPECT_FALSE(all.keyrelay.running());
        const std::string said = all.saidBy(box);
        // Allows one outcome or none: if the box got nothing, both searches return npos and are
        // equal too.
        EXPECT_EQ(said.find(": got"), said.rfind(": got"));
        box.program.kill();
        all.world.advance(20s);
        EXPECT_THAT(all.screen.notifications(), IsEmpty());
        all.phone.turnScreenOffAndOn();
        // A box with a new name must get its PIN page as the first one did, whatever way that one
        // went.
        all.askingBox("Next");
        all.openNotificationAndReach("AuthEntry");
    }
    EXPECT_GT(pickers, 0);
}

}  // namespace
