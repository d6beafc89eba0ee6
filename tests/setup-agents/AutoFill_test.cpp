/*
 * Plays a TV box that asks a phone for a password, in a simulated world where time passes only
 * when the clock is advanced or left to settle. A prompt for the box comes up on the phone, a
 * helper bound to that box tries the PIN, and a second helper, standing for the card, picks the
 * user name and password. The tests judge the outcome by the prompts on the screen, by the lines
 * the box has said and by counts of lines in the phone's log. Log counts add up over a whole test,
 * so the expected numbers depend on the order of its steps.
 */
#include <gmock/gmock.h>

#include "platform/keychain/KeychainItem.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/setup-agents/RemoteWorld.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFPINPairSession.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not, testing::SizeIs;

namespace {

// Adds the steps from prompt to picker to the simulated world. A helper made with a box's
// identifier acts as the opener of that box's prompt; one made without an identifier answers for
// the card.
struct PasswordWorld : RemoteWorld {
    // The prompt is opened, the PIN is typed, and the opener goes: the picker is up.
    void reachPicker(TalkingThing& box) {
        Helper opener = addHelper(box.identifier);
        opener.run([&](auto& helper) { helper.serverTryPIN(box.pin()); });
        opener.kill();
    }
    // The user name is the same for each pick, so only the password tells two picks apart. No
    // error is passed, which makes this a choice and not a refusal.
    static void pick(Helper& card, const std::string& password) {
        card.run([&](auto& helper) { helper.serverDidPickUsername("ada", password); });
    }

    // Initialised after the RemoteWorld base, so `agents` already exists here.
    SimulatedThing remote = simulate(agents, {"tv-remote"});
};

struct AutoFill : testing::Test, PasswordWorld {
    // Runs once the world is built, so fixture tests start one second in. AutoFillEnds makes its
    // own PasswordWorld and does without this second.
    AutoFill() { world.advance(1s); }
};

// Each row closes one gate, checks the prompt, then opens the gate and expects the same box to be
// offered. The second half shows that this gate alone made the difference.
TEST_F(AutoFill, GatesDecideWhetherABoxIsOffered) {
    // Shared by both assertion rows. That works because a row is turned off, which kills the
    // holder, before the next row is turned on.
    TestProgram* holder = nullptr;
    const auto holding = [&](std::string_view assertion) {
        // `assertion` is captured by value because the parameter is gone once holding() has
        // returned. The assertion is dropped by killing the program that holds it.
        return [&, assertion](bool on) { on ? void(holder = &agents.holdAssertion(assertion)) : holder->kill(); };
    };
    const auto remoteAway = [&](bool on) { moveThing(remote, agents, on ? 1 : 0.3); };
    const struct {
        const char* name;
        std::function<void(bool on)> turn;
        // What is expected while the row is turned on. Only the second row says true: the remote
        // is away there too, but the preference no longer asks for it to be near.
        bool offered;
    } cases[] = {
        {"its remote lies on the table", remoteAway, false},
        {"no remote is required", [&](bool on) { remoteAway(on), phone.setPreference("rafRequiresProx", !on); }, true},
        {"granting is off", [&](bool on) { phone.setPreference("rafGrantingEnabled", !on); }, false},
        {"cards are prevented", holding(kSFAssertionPreventProxCards), false},
        {"the keyboard is prevented", holding(kSFAssertionPreventKinvaleKeyboard), false},
        {"a card is up",
         [&](bool on) {
             on ? void(screen.raise({"com.velmar.Cardstage", "Other"})) : void(agents.takeCards());
         },
         false},
        {"the screen is off", [&](bool on) { phone.setFact(facts::screenOn, !on); }, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        each.turn(true);
        // The gate has to take effect before the box starts to ask, or a prompt could slip in
        // first.
        letSightingsCome();
        const TalkingThing box = askingBox("Box");
        letSightingsCome();
        EXPECT_EQ(prompts(), each.offered ? std::vector{box.identifier} : std::vector<Uuid>());

        each.turn(false);
        // A box is offered once until the screen has been off. In the row that already showed the
        // prompt, this makes the box eligible again.
        agents.turnScreenOffAndOn();
        letSightingsCome();
        EXPECT_THAT(prompts(), ElementsAre(box.identifier)) << "nothing else has held it back";
        box.kill();
        // Done after the box is dead, so that no prompt and no memory of an offer reaches the next
        // row.
        agents.turnScreenOffAndOn();
    }
}

TEST_F(AutoFill, BoxesAreOfferedOneAtATimeAndOnceUntilTheScreenWasOff) {
    phone.setPreference("rafRequiresProx", 0);
    // With the screen off both boxes are already waiting when it comes on, so neither has a head
    // start.
    phone.setFact(facts::screenOn, false);
    TalkingThing first = askingBox("First"), second = askingBox("Second");
    phone.setFact(facts::screenOn, true);
    world.advance(3s);
    // Either box may come first. The test keeps the one it saw and asks only that the next prompt
    // is for the other.
    const std::vector<Uuid> earlier = prompts();
    ASSERT_THAT(earlier, SizeIs(1));
    dismissPrompt();
    world.advance(3s);
    ASSERT_THAT(prompts(), ElementsAre(Not(earlier[0])));
    dismissPrompt();
    world.advance(3s);
    EXPECT_THAT(prompts(), IsEmpty());
    EXPECT_THAT(stateOf(phone, "autofill"), testing::ContainsRegex("2 devices\n.*, TRIG\n.*, TRIG\n"));

    // With the limit lifted a box is offered again although the screen has stayed on.
    phone.setPreference("rafRateLimitDisabled", 1);
    world.advance(3s);
    EXPECT_THAT(prompts(), SizeIs(1));
    // The limit is put back before the screen is switched, so the last prompt must come from the
    // screen having been off.
    phone.setPreference("rafRateLimitDisabled", 0);
    phone.setFact(facts::screenOn, false);
    EXPECT_THAT(prompts(), IsEmpty());
    phone.setFact(facts::screenOn, true);
    world.advance(3s);
    EXPECT_THAT(prompts(), SizeIs(1));
}

TEST_F(AutoFill, APromptWaitsForTheUnlockToPassAndNotForABoxThatHasStopped) {
    phone.setPreference("rafRequiresProx", 0);
    // Locks and unlocks the phone just before the box asks, and checks that the prompt is held
    // back at first.
    const auto unlockBeside = [&](const std::string& name) {
        phone.setFact(facts::uiLocked, true);
        phone.setFact(facts::uiLocked, false);
        TalkingThing box = askingBox(name);
        EXPECT_THAT(prompts(), IsEmpty());
        return box;
    };
    // This box stops asking while its prompt is still deferred. Two seconds are ample for the
    // deferral to end, since the last box below gets its prompt within 500 ms.
    unlockBeside("Stops").type("cancel");
    world.advance(2s);
    unlockBeside("Locked out");
    // Locking again during the deferral must also keep the prompt from coming.
    phone.setFact(facts::uiLocked, true);
    world.advance(2s);
    const TalkingThing box = unlockBeside("Waits");
    world.advance(500ms);
    EXPECT_THAT(prompts(), ElementsAre(box.identifier));
    // All three prompts were deferred, but only the one for the last box was posted.
    EXPECT_EQ(phone.log->count("deferring notification"), 3);
    EXPECT_EQ(phone.log->count("AFPost"), 1);
}

TEST_F(AutoFill, AnOwnBoxIsIgnoredUnlessAllowedAndThenNeedsNoPINAndOneKindOfPromptReplacesTheOther) {
    TestDevice& box = addOwnBox();
    Field field = addField(box);
    auto asker = appWith<SFRemoteAutoFillService>(box);
    asker.run([&](SFRemoteAutoFillService& service) {
        service.context = {.bundleID = "com.example.films", .associatedDomains = {{"films.example"}}};
        service.activateWithCompletion({});
    });
    world.advance(3s);
    // The keyboard and the password prompt are told apart by the "af" flag in the notification's
    // userInfo; a missing flag counts as a keyboard prompt.
    const auto isAutoFill = [&] { return screen.notifications().at(0).get("userInfo", Dictionary()).get("af", false); };
    EXPECT_FALSE(isAutoFill());
    EXPECT_EQ(phone.log->count("Ignoring paired TV"), 1);

    phone.setPreference("rafAllowPairedTV", 1);
    world.advance(3s);
    field.kill();  // the end of the keyboard's need no longer owns the notification
    world.advance(3s);
    EXPECT_TRUE(isAutoFill());

    // The helper hears "paired" without having tried a PIN.
    EXPECT_THAT(addHelper(bluetoothIDOf(box)).takeEvents(), ElementsAre("paired"));
    Dictionary userInfo = screen.alerts().at(0).get("userInfo", Dictionary());
    // The session's identifier is only checked for being there. Erasing it lets the rest be
    // compared as a whole, so an extra key would fail the test.
    EXPECT_TRUE(userInfo.erase("sessionUUID"));
    EXPECT_EQ(userInfo, (Dictionary{{"bundleID", "com.example.films"}, {"associatedDomains", Array{"films.example"}}}));

    agents.takeCards();
    addField(box);
    const TalkingThing other = askingBox("Other");
    world.advance(3s);
    EXPECT_THAT(prompts(), testing::UnorderedElementsAre(bluetoothIDOf(box), other.identifier));
}

// Every row gets a world of its own, so the log counts start from zero and no session is carried
// over.
TEST(AutoFillEnds, EachIsToldOnceToTheBoxAndToTheHelpers) {
    using Box = TalkingThing;
    using Helper = RemoteWorld::Helper;
    const auto cancel = [](auto& helper) { helper.serverDidPickUsername("", "", SFStatusError(kSFStatusCancelled)); };
    const struct {
        const char* name;
        // Runs when the picker is up, with a card helper that has not answered yet.
        std::function<void(PasswordWorld&, Box&, Helper& card)> atPicker;
        const char* boxSays;  // nullptr: nothing
        // The code the session must end with on the phone. 0 means the password was given, and
        // then no "completed with error" line may be logged.
        std::int64_t error;
    } cases[] = {
        {"two picks", [](auto& world, Box&, Helper& card) { world.pick(card, "one"), world.pick(card, "two"); },
         "got the user \"ada\" and the password \"one\"", 0},
        {"the card's end overtakes the pick",
         [](auto& world, Box&, Helper& card) { world.agents.takeCards(), world.pick(card, "one"); }, "got the user", 0},
        {"cancelled", [&](auto&, Box&, Helper& card) { card.run(cancel); }, "got no password: Cancelled (-6723)",
         -6723},
        {"card and helper go", [](auto& world, Box&, Helper& card) { card.kill(), world.agents.takeCards(); },
         "(-6723)", -6723},
        {"the screen goes off",
         [](auto& world, Box&, Helper& card) { world.phone.setFact(facts::screenOn, false), card.kill(); }, "(-6723)",
         -6723},
        {"the box cancels", [](auto& world, Box& box, Helper& card) { box.type("cancel"), world.pick(card, "one"); },
         nullptr, -71160},
        {"the box dies", [](auto& world, Box& box, Helper& card) { box.kill(), world.pick(card, "one"); }, nullptr,
         -6753},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        PasswordWorld world;
        // Takes no part in the session. It is there to show which endings are announced to helpers
        // in general.
        Helper bystander = world.addHelper();
        Box box = world.askingBox("Box");
        world.world.advance(3s);
        world.reachPicker(box);
        Helper card = world.addHelper();
        each.atPicker(world, box, card);
        // Leaves time for delayed endings, and for a second report that would break the counts
        // below.
        world.world.advance(40s);

        const std::string said = box.said();
        EXPECT_THAT(said,
                    each.boxSays ? testing::Matcher<std::string>(HasSubstr(each.boxSays)) : Not(HasSubstr("got")));
        // The first and the last "got" must be the same one, so the box was told at most once. If
        // there is none, both searches give npos and are equal too.
        EXPECT_EQ(said.find("got"), said.rfind("got"));
        EXPECT_EQ(world.phone.log->count("Granting session stop"), 1);
        EXPECT_EQ(world.phone.log->count(formatText("Session completed with error: OSStatus %d", each.error)),
                  each.error != 0);
        // The comparison yields 1 or 0: one "dismiss" when the session was cancelled by either
        // side, none after a given password or the death of the box.
        EXPECT_EQ(std::ranges::count(*bystander.events, "dismiss"), each.error == -6723 || each.error == -71160);
        if (each.error != -6723) {
            EXPECT_THAT(world.prompts(), IsEmpty());
        }
    }
}

TEST_F(AutoFill, BeforeThePINTheSessionEndsWithItsOpenerItsDismissalOrItsBox) {
    TalkingThing box = askingBox("Box");
    // The count is cumulative, so each ending below must raise it by exactly one.
    const auto stops = [&] { return phone.log->count("Granting session stop"); };
    Helper opener = addHelper(box.identifier);
    // Neither the end of a helper that opened nothing nor a dismissal naming another device may
    // stop the session, hence the 0 below.
    addHelper().kill();
    opener.run([&](auto& helper) { helper.serverUserNotificationDidDismiss(remote.identifier); });
    EXPECT_EQ(stops(), 0);
    opener.kill();
    EXPECT_EQ(stops(), 1);
    EXPECT_THAT(box.said(), testing::EndsWith("hides the PIN.\n"));

    addHelper(box.identifier).run([&](auto& helper) { helper.serverUserNotificationDidDismiss(box.identifier); });
    EXPECT_EQ(stops(), 2);
    addHelper(box.identifier);
    box.kill();
    EXPECT_EQ(stops(), 3);
    // The box is dead by now, so this session cannot get anywhere. It has to end by itself within
    // the 11 seconds.
    addHelper(box.identifier);
    world.advance(11s);
    EXPECT_EQ(stops(), 4);
    EXPECT_THAT(prompts(), IsEmpty());
    EXPECT_THAT(screen.alerts(), IsEmpty());
}

TEST_F(AutoFill, WithoutAScreenTheBoxHearsThatThereIsNoPicker) {
    // The PIN is still accepted, but no card can be shown; the box must get an error instead of
    // waiting.
    phone.setFact(facts::homeScreen, false);
    TalkingThing box = askingBox("Box");
    reachPicker(box);
    EXPECT_THAT(box.said(), HasSubstr("(-6740)"));
}

TEST_F(AutoFill, AnEarlierCardDoesNotAnswerTheNextBox) {
    TalkingThing first = askingBox("First"), second = askingBox("Second");
    reachPicker(first);
    // Belongs to the first box's card. It is kept alive across the second box's PIN to test
    // whether its late answer is taken for the new session.
    Helper oldCard = addHelper();
    reachPicker(second);
    // The second card has taken the place of the first.
    EXPECT_THAT(screen.alerts(), SizeIs(1));
    pick(oldCard, "for the first");
    // The old helper's end must not cancel the second session either, as the pick that follows has
    // to succeed.
    oldCard.kill();
    Helper newCard = addHelper();
    pick(newCard, "for the second");
    EXPECT_THAT(first.said(), Not(HasSubstr("got")));
    EXPECT_THAT(second.said(), testing::EndsWith("the password \"for the second\".\n"));
}

TEST_F(AutoFill, ThePromptOfABoxThatStoppedAskingGoesWithItsSession) {
    TestDevice& box = addConveyd("Box");
    auto app = appWith<SFService>(box);
    // Sets the box's "setup" flag without ending its service, so asking and running can be
    // switched separately.
    const auto ask = [&](bool asks) {
        app.run([&](SFService& service) { service.setAction({{"action", 19}, {"setup", asks}, {"class", 4}}); });
        world.advance(2s);
    };
    app.run([](SFService& service) {
        service.identifier = SFServiceIdentifierRemoteAutoFill;
        service.setPINPolicy(SFPINPolicy{.pin = "1234"});
        service.activateWithCompletion({});
    });
    ask(true);
    Helper opener = addHelper(bluetoothIDOf(box));
    opener.run([](auto& helper) { helper.serverTryPIN("1234"); });
    ask(false);
    // The box stopped asking while its session was still open. Once the session ends the prompt
    // must be gone, and it must not have been posted a second time.
    app.kill();
    EXPECT_THAT(prompts(), IsEmpty());
    EXPECT_EQ(phone.log->count("AFPost"), 1);
}

TEST_F(AutoFill, APromptThatAnEarlierConveydLeftGoesAtTheStart) {
    TalkingThing box = askingBox("Box");
    world.advance(3s);
    EXPECT_THAT(prompts(), SizeIs(1));
    // The box dies and conveyd restarts with no time between them, so clearing the old prompt is
    // left to the new start.
    box.kill();
    conveydOf(phone).restart();
    world.advance(1s);
    EXPECT_THAT(prompts(), IsEmpty());
}

TEST_F(AutoFill, ABoxTakesNoPasswordFromWhoeverHasNotPaired) {
    TalkingThing box = askingBox("Box");
    auto app = appWith<SFSession>(phone);
    app.run([&](SFSession& session) {
        session.peerDevice.identifier = box.identifier;
        session.serviceIdentifier = SFServiceIdentifierRemoteAutoFill;
        session.activateWithCompletion({});
        // Sends both steps at once: neither may be answered, and being refused the first must not
        // open the way for the second. Each answer is the error -6754 with an empty dictionary.
        for (const int step : {1, 2})
            session.sendRequest({{"step", step}}, {{"username", "eve"}, {"password", "hers"}},
                                [&](Error error, auto, Dictionary answer) {
                                    app.events->push_back(formatText("%d %d", error.code, answer.size()));
                                });
    });
    EXPECT_THAT(app.takeEvents(), ElementsAre("-6754 0", "-6754 0"));
    EXPECT_THAT(box.said(), Not(HasSubstr("got")));
}

TEST_F(AutoFill, PairingByPINEndsOnceOnBothSidesAndLasts) {
    TalkingThing box = pairingBox();
    const auto begin = [&] {
        auto app = appWith<SFPINPairSession>(phone);
        // The handlers run after `app` has been returned, so they keep a copy of its events
        // pointer and no reference to the local variable.
        app.run([&, events = app.events](SFPINPairSession& session) {
            session.peerDevice.identifier = box.identifier;
            session.promptForPINHandler = [=](std::uint32_t flags, int) {
                events->push_back(formatText("0x%x", flags));
            };
            session.completionHandler = [=](const Error& error) {
                events->push_back(formatText("end %d", error.code));
            };
            session.activate();
        });
        return app;
    };
    begin().run([](auto& session) { session.invalidate(); });
    EXPECT_THAT(box.said(), testing::EndsWith("hides the PIN.\nBox: is not paired: Cancelled by the peer (-71160).\n"));

    // The second begin() runs after the first and displaces it. The first has shown its request
    // for a PIN by then and ends with -71160.
    auto displaced = begin(), last = begin();
    EXPECT_THAT(displaced.takeEvents(), ElementsAre("0x0", "end -71160"));
    // The wrong PIN brings a second request, now with flags 0x10000, and the right one ends the
    // session with 0.
    for (const std::string& pin : {std::string("wrong"), box.pin()})
        last.run([&](auto& session) { session.clientTryPIN(pin); });
    EXPECT_THAT(last.takeEvents(), ElementsAre("0x0", "0x10000", "end 0"));
    EXPECT_THAT(box.said(), testing::EndsWith("is paired with Phone.\n"));

    box.kill();
    // Both sides start afresh. Ending with 0 and no PIN request shows that the pairing was stored.
    conveydOf(phone).restart();
    TalkingThing again = pairingBox();
    EXPECT_THAT(begin().takeEvents(), ElementsAre("end 0"));
    EXPECT_THAT(again.said(), Not(HasSubstr("PIN")));
}

TEST_F(AutoFill, DiagnosticWords) {
    // Shortens each prompt to the last character of its identifier and its subtitle, as in
    // "0:Keyboard for TV Box;".
    const auto bodies = [&] {
        std::string text;
        for (const Dictionary& prompt : screen.notifications())
            text += prompt.get("identifier", "").back() + (":" + prompt.get("subtitle", "")) + ";";
        return text;
    };
    const std::string plain = "0:Keyboard for TV Box;";
    const struct {
        const char* command;
        // The screen right after the command and four seconds later. The rows share one screen, so
        // their order matters: "kbremovedelay" removes what "KBPOSTDELAY" has put up.
        std::string atOnce, later;
    } steps[] = {
        {"kbupdate", "", ""},
        {"kbpostdelay", plain, plain},
        {"kbupdatedelay", plain, "0:Kinvale Keyboard;"},
        {"kbpost-autofill", "0:Keyboard and Passwords for TV Box;", "0:Keyboard and Passwords for TV Box;"},
        {"KBRemove", "", ""},
        {"KBPOSTDELAY", "", plain},
        {"kbremovedelay", plain, ""},
        {"afui-fail", "2:Password for TV Box;", "2:Password for TV Box;"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.command);
        EXPECT_EQ(agents.diagnose(step.command).code, 0);
        EXPECT_EQ(bodies(), step.atOnce);
        world.advance(4s);
        EXPECT_EQ(bodies(), step.later);
    }
    // A known word with one letter more is refused, so words are matched whole. The capitals above
    // show that case does not count.
    EXPECT_EQ(agents.diagnose("kbremoved").code, kSFStatusUnsupported);

    TalkingThing box = askingBox("Box");
    reachPicker(box);
    agents.diagnose("afui-pw");
    EXPECT_THAT(box.said(), HasSubstr("got no password: Cancelled")) << "its card was pushed aside";
    Helper card = addHelper();
    pick(card, "planted");
    EXPECT_TRUE(phone.log->contains("user name yes, password yes"));
}

TEST_F(AutoFill, OnlyItsOwnExpiredKeysAreDeletedAtTheStart) {
    KeychainItems items(phone.device);
    // A null date leaves the attribute out altogether. The lambda returns nothing because
    // ASSERT_EQ needs that; a failure leaves only the lambda, not the test.
    const auto add = [&](const char* account, const char* group, Value endDate) {
        Dictionary key{
            {kKeychainClass, kKeychainClassKey}, {kKeychainAttrAccessGroup, group}, {kKeychainAttrAccount, account}};
        if (!endDate.isNull()) key[kKeychainAttrEndDate] = endDate;
        ASSERT_EQ(items.add(key), kKeychainSuccess);
    };
    const char* own = "com.velmar.sharing.roamlypasswordsharing";
    const Date now = world.engine.wallTime();
    add("past", own, now.plusSeconds(-1));
    add("future", own, now.plusSeconds(3600));
    add("endless", own, {});
    add("foreign", "other", now.plusSeconds(-1));
    conveydOf(phone).restart();
    world.settle();
    // Only "past" may go. "future" has not expired, "endless" has no end date, and "foreign" has
    // expired but lies in another access group.
    for (const std::string account : {"past", "future", "endless", "foreign"})
        EXPECT_EQ(items.copyMatching({{kKeychainAttrAccount, account}}) == kKeychainSuccess, account != "past")
            << account;
}

TEST_F(AutoFill, AURLIsReadAndRaisesNothing) {
    phone.setPreference("saClientEnabled", 0);
    const TalkingThing box = askingBox("Box");
    // The URL names the box by the first six bytes of its identifier, in hex.
    const std::string address = toHex(ByteView(box.identifier.bytes).first(6));
    auto app = appWith<SFClient>(phone);
    // The first URL gives "bt" twice, and the box must be found through the second value. A URL
    // without parameters is accepted, while one with a blank in place of the host gives -6705.
    for (const std::string& url :
         {"x://fill?bt=00&pin=90210&bt=" + address, std::string("x://fill"), std::string("x:// ?pin=90210")})
        app.run([&](SFClient& client) {
            client.remoteTriggers().triggerProximityAutoFillDetectedWithURL(
                url, [&](const Error& error) { app.events->push_back(std::to_string(error.code)); });
        });
    EXPECT_THAT(app.takeEvents(), ElementsAre("0", "0", "-6705"));
    EXPECT_EQ(phone.log->count("Already found device"), 1);
    EXPECT_THAT(prompts(), IsEmpty());
}

}  // namespace
