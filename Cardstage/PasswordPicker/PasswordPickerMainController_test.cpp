/*
 * Tests the password picker from both sides: a simulated TV box asks for a password and its output
 * is searched for what it got, while the screen shows the card. answer() takes the path of a real
 * request, from the notification to the PIN; other tests raise the card directly, with a made-up
 * asker in its user info. Passwords and the passcode are stored on the simulated device
 * beforehand. Where no passcode is set, the list appears at once.
 */
#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"

#include "platform/apps/SavedPasswords.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/cards/CardWorld.h"
#include "tests/setup-agents/RemoteWorld.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

constexpr char pickerCard[] = "PasswordPickerMainController", passcode[] = "246810";

struct PasswordPicker : testing::Test, CardWorld {
    PasswordPicker() : CardWorld(passwordPickerCards(), 0, {}, {addRemoteAgentRows}) {
        phone.device.setPreference("rafRequiresProx", 0);
        phone.device.setPreference("rafRateLimitDisabled", 1);
    }

    void save(const std::string& site, const std::string& user, const std::string& password = "unused") {
        phone.device.run([&] { *savePassword(site, user, password); });
    }
    void setPasscode() {
        phone.device.run([] { *DeviceLock().setPasscode(asBytes(passcode), 1); });
    }
    void enterPasscode() {
        // In a helper a failed ASSERT leaves only the helper, and the test goes on.
        ASSERT_TRUE(waitFor("Passcode"));
        *screen.type(passcode);
        *screen.pressReturn();
        world.advance(500ms);
    }
    std::vector<std::string> rows() { return textsIn(screen.element("pickerView").properties.at("rows")); }

    // As the notification does it: conveyd then raises the card.
    void answer(const SimulatedThing& box) {
        letSightingsCome();
        auto opener = RemoteWorld::appWith<SFRemoteAutoFillSessionHelper>(phone.device);
        opener.run([&](auto& helper) {
            helper.activateWithCompletion();
            helper.serverUserNotificationDidActivate(box.identifier);
        });
        // A separate step, since the box has a PIN to show only after the notification was
        // answered above.
        opener.run([&](auto& helper) { helper.serverTryPIN(numberAfter(box, "shows the PIN ")); });
        world.advance(500ms);
    }
};

TEST_F(PasswordPicker, TheBoxGetsTheChosenPasswordAndNoCancellation) {
    save("films.example", "ada", "an older one");
    // The same site and user are saved twice; the second is listed as "ada 2", and choosing it
    // must send its own password.
    save("films.example", "ada", "correct horse");
    setPasscode();
    const SimulatedThing box = simulate(phone, {"tv-box", "--ask-password", "https://films.example/in"});
    answer(box);
    // Before the passcode is entered, the list must not show.
    EXPECT_THAT(screen.text(), Not(HasSubstr("ada")));
    enterPasscode();
    *screen.tap("ada 2 (films.example)");
    EXPECT_THAT(screen.text(), Not(HasSubstr("horse")));
    *screen.tap("Send Password");
    world.advance(1s);

    EXPECT_THAT(saidBy(box), HasSubstr("got the user \"ada\" and the password \"correct horse\""));
    EXPECT_THAT(saidBy(box), Not(HasSubstr("got no password")));
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_EQ(phone.device.log->count("horse"), 0);
}

TEST_F(PasswordPicker, HoweverItIsLeftTheBoxHearsOneCancellation) {
    save("films.example", "ada");
    setPasscode();
    const std::pair<const char*, Task> ways[] = {
        {"the passcode is refused", [&] { *screen.tap("Cancel"); }},
        {"home at the passcode", [&] { *screen.pressHomeButton(); }},
        {"Cancel", [&] { enterPasscode(), *screen.tap("Cancel"); }},
        {"a lock", [&] { phone.device.setFact(facts::uiLocked, true); }},
    };
    for (const auto& [name, leave] : ways) {
        SCOPED_TRACE(name);
        const SimulatedThing box =
            simulate(phone, {"tv-box", "--name", name, "--ask-password", "https://films.example"});
        answer(box);
        ASSERT_EQ(screen.alerts().size(), 1u);
        leave();
        world.advance(1s);
        const std::string said = saidBy(box);
        EXPECT_THAT(said, HasSubstr("-6723"));
        // Equal first and last positions mean that the refusal was said no more than once; the
        // status above shows that the box heard of it.
        EXPECT_EQ(said.find("got no password"), said.rfind("got no password"));
        EXPECT_THAT(screen.alerts(), IsEmpty());
        EXPECT_FALSE(screen.shows("Passcode"));
        box.program.kill();
        phone.turnScreenOffAndOn();
    }
}

TEST_F(PasswordPicker, ClosesOnceItsBoxNoLongerListens) {
    save("films.example", "ada");
    const std::pair<const char*, void (*)(const SimulatedThing&)> ways[] = {
        {"it cancels", [](const SimulatedThing& box) { box.type("cancel"); }},
        {"it dies", [](const SimulatedThing& box) { box.program.kill(); }},
    };
    for (const auto& [name, leave] : ways) {
        SCOPED_TRACE(name);
        const SimulatedThing box =
            simulate(phone, {"tv-box", "--name", name, "--ask-password", "https://films.example"});
        answer(box);
        // No passcode was set, so the list stands ready without one.
        ASSERT_TRUE(screen.shows("Send Password"));
        leave(box);
        world.advance(1s);
        EXPECT_THAT(screen.alerts(), IsEmpty());
        phone.takeCards();
        phone.turnScreenOffAndOn();
    }
}

TEST_F(PasswordPicker, ListsWhatIsSavedForTheAskerFirst) {
    // With Abe's below, five passwords in all. The sites would expose a match by bare letters:
    // notfilms.example ends like films.example, and one entry has a scheme, www, a capital and a
    // path.
    for (const char* site : {"notfilms.example", "https://www.Films.example/in", "bank.example", "com.example.films"})
        save(site, "ada");
    save("bank.example", "Abe");
    const struct {
        Dictionary asker;
        const char *says, *first;
        bool isChosen = true;
    } cases[] = {
        {{{"urlStr", "https://tv.films.example"}}, "for tv.films.example", "ada (https://www.Films.example/in)"},
        {{{"bundleID", "com.example.films"}, {"localizedAppName", "Films"}}, "“Films”", "ada (com.example.films)"},
        {{{"unlocalizedAppName", "Other"}, {"associatedDomains", Array{"notfilms.example"}}},
         "“Other”",
         "ada (notfilms.example)"},
        {{{"urlStr", "https://films.example.evil.example"}}, "evil.example", "Abe (bank.example)", false},
        {{{"urlStr", "no address"}}, "asks for a password", "Abe (bank.example)", false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.says);
        raise(pickerCard, each.asker);
        EXPECT_THAT(textOf("infoLabel"), HasSubstr(each.says));
        // What does not match is still listed, below what does.
        ASSERT_EQ(rows().size(), 5u);
        EXPECT_EQ(rows().front(), each.first);
        if (!each.isChosen) screen.savePage("none fits");
        EXPECT_EQ(screen.shows("None of these passwords"), !each.isChosen);
        // With nothing chosen there is nothing to send, so the button must not react.
        EXPECT_EQ(static_cast<bool>(screen.tap("Send Password")), each.isChosen);
        phone.takeCards();
        world.advance(1s);
    }
}

// The store is overwritten with 4096 letters x, which is no database. A store that cannot be read
// must be told apart from an empty one.
TEST_F(PasswordPicker, PasswordsThatCannotBeReadAreNotSaidToBeNone) {
    save("films.example", "ada");
    *replaceFile(phone.device.device.libraryFolder() / "KeychainItems/items.db", asBytes(std::string(4096, 'x')));
    raise(pickerCard, {{"urlStr", "https://films.example"}});
    EXPECT_THAT(screen.text(), AllOf(HasSubstr("cannot be read"), Not(HasSubstr("No passwords are saved"))));
    screen.savePage("unreadable");
}

// In each round the chosen password is deleted behind the open card before it is sent. First ada
// goes and bea is left, then bea goes and the list is empty.
TEST_F(PasswordPicker, APasswordThatHasGoneIsNotSent) {
    for (const char* user : {"ada", "bea"}) save("films.example", user);
    const auto alert = raise(pickerCard, {{"urlStr", "https://films.example"}});
    for (const char* left : {"bea", "No passwords are saved"}) {
        phone.device.run([&] { KeychainItemDelete({{kKeychainAttrAccount, *left == 'b' ? "ada" : "bea"}}); });
        *screen.tap("Send Password");
        world.advance(1s);
        EXPECT_THAT(screen.text(), AllOf(HasSubstr("could not be read"), HasSubstr(left)));
        // The entry that failed must not leave anything chosen; for the second round the test
        // chooses bea itself.
        EXPECT_FALSE(screen.tap("Send Password"));
        if (*left == 'b') *screen.tap("bea (films.example)");
    }
    EXPECT_FALSE(alert->hasEnded());
    screen.savePage("gone");
}

TEST_F(PasswordPicker, ThePasscodeHoldsForTheGracePeriodOnAnUnlockedDevice) {
    setPasscode();
    // Takes the card away, lets the time pass, raises a new card and tells whether that one asks
    // for the passcode.
    const auto asksAfter = [&](Duration time) {
        phone.takeCards();
        world.advance(time);
        raise(pickerCard);
        return screen.shows("Passcode");
    };
    ASSERT_TRUE(asksAfter(0s));
    enterPasscode();
    screen.savePage("empty");
    EXPECT_FALSE(asksAfter(42s));  // Cardstage has ended meanwhile
    // The period is over 42 + 3 s after the passcode, plus the half second in enterPasscode. The
    // card raised in between did not renew it, or only 3 s would count.
    ASSERT_TRUE(asksAfter(3s));
    enterPasscode();
    phone.device.setFact(facts::uiLocked, true);
    // A lock ends the period early: one second later the passcode is asked for again, far short of
    // the 42 s above.
    EXPECT_TRUE(asksAfter(1s));
}

TEST_F(PasswordPicker, EveryWayOut) {
    expectEveryWayOut({.className = pickerCard,
                       .userInfo = {{"urlStr", "https://films.example"},
                                    {"bundleID", "com.example.films"},
                                    {"associatedDomains", Array{"films.example"}}}});
}

}  // namespace
