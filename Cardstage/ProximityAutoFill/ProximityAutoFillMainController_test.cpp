/*
 * Plays the whole card against a simulated TV box that asks for a password, and compares the page
 * with what the box says it received. AutoFillWorld saves one password on the phone and makes the
 * boxes; the tests read the PIN from a box's output and type or scan it. Tests that need only the
 * pages use a test mode, which works without a box. The last test disturbs the flow at random and
 * then checks that a new card still succeeds.
 */
#include "Cardstage/ProximityAutoFill/ProximityAutoFillMainController.h"

#include "platform/apps/SavedPasswords.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/cards/CardWorld.h"
#include "vuvidir/SFUtilities.h"

namespace {

using testing::ElementsAre, testing::HasSubstr;

constexpr char autoFillCard[] = "ProximityAutoFillMainController", gotPassword[] = "and the password \"correct horse\"";

// The mode is the last group of an otherwise zero identifier: testMode(2) gives
// 00000000-0000-0000-0000-000000000002.
Dictionary testMode(int mode) { return {{"deviceIdentifier", formatText("00000000-0000-0000-0000-%012d", mode)}}; }

struct AutoFillWorld : CardWorld {
    explicit AutoFillWorld(std::uint64_t seed = 0) : CardWorld(proximityAutoFillCards(), seed) {
        phone.device.run([] { *savePassword("films.example", "ada", "correct horse"); });
    }

    SimulatedThing askingBox(Arguments more = {}) {
        more.insert(more.begin(), {"tv-box", "--ask-password", "https://films.example"});
        return simulate(phone, more);
    }
    // Names the peer by its identifier, so the session can start without a discovery.
    void begin(const Uuid& peer, Dictionary more = {}) {
        more["deviceIdentifier"] = peer.text();
        raise(autoFillCard, more);
        *screen.tap("Continue");
    }
    std::string pinOf(const SimulatedThing& box) { return numberAfter(box, "shows the PIN "); }
    // Differs from the real PIN in every case: it is "0000" unless that is the PIN, and then
    // "0001".
    std::string wrongPinOf(const SimulatedThing& box) { return pinOf(box) == "0000" ? "0001" : "0000"; }
    void press(std::string_view button) {
        ASSERT_TRUE(waitFor(button));
        *screen.tap(button);
        world.advance(1s);
    }
    // What is left of the last card, and how the next one ends.
    std::vector<std::string> afterwards() {
        // The leftovers are read before the next box and card exist, so they belong to the last
        // card alone. If nothing is left and the next card works, the list holds just the one
        // sentence.
        std::vector<std::string> seen = leftovers();
        const SimulatedThing next = askingBox({"--name", "Next"});
        begin(next.identifier);
        std::ignore = screen.type(pinOf(next));
        press("Send Password");
        // Both sides must agree: the page alone could report a success that the box never saw.
        const bool succeeds = waitFor("Password sent") && saidBy(next).find(gotPassword) != std::string::npos;
        seen.push_back(succeeds ? "the next box has the password" : screen.text());
        return seen;
    }
    // Counts the line that AutoFillLink logs for each code it is given, with the code itself
    // masked.
    int tries() { return phone.device.log->count("Try PIN"); }
};

struct ProximityAutoFill : testing::Test, AutoFillWorld {};

TEST_F(ProximityAutoFill, ABoxThatIsFoundByItsAddressGetsThePasswordAfterATypedCode) {
    const SimulatedThing box = askingBox();
    // The first six bytes of the box's identifier are its Bluetooth address. No deviceIdentifier
    // is given, so the peer has to come from the discovery.
    raise(autoFillCard, {{"deviceAddress", SFHexStringForData(ByteView(box.identifier.bytes).first(6))}});
    press("Continue");
    *screen.type(wrongPinOf(box));
    ASSERT_TRUE(waitFor("That code is wrong"));
    *screen.type(pinOf(box));
    press("Send Password");
    EXPECT_TRUE(screen.shows("Password sent"));
    EXPECT_THAT(saidBy(box), HasSubstr(gotPassword));
    // Neither the password nor the user name may appear in the device log.
    EXPECT_EQ(phone.device.log->count("horse") + phone.device.log->count("ada"), 0);
    // The password has been confirmed, so the loss of the box must not turn the page into a
    // failure, even 40 s later.
    box.program.kill();
    world.advance(40s);
    EXPECT_TRUE(screen.shows("Password sent"));
}

TEST_F(ProximityAutoFill, ScannedCodesWaitForTheThrottle) {
    const SimulatedThing box = askingBox({"--scan"});
    begin(box.identifier);
    ASSERT_TRUE(waitFor("Scan the code on the TV"));
    for (int count = 0; count < 3; ++count) *screen.scan(wrongPinOf(box));
    *screen.scan(pinOf(box));
    // Three wrong scans are tried. The right code, scanned straight after them, falls into the
    // throttle and is not sent, so the count stays at 3; ten seconds later the same code is
    // accepted.
    EXPECT_EQ(tries(), 3);
    world.advance(10s);
    *screen.scan(pinOf(box));
    press("Send Password");
    EXPECT_TRUE(screen.shows("Password sent"));
    EXPECT_THAT(saidBy(box), HasSubstr(gotPassword));
}

TEST_F(ProximityAutoFill, TheScannerGivesWayToTypingAndCloses) {
    const SimulatedThing box = askingBox({"--scan"});
    begin(box.identifier);
    *screen.tap("cancelButton");
    world.advance(1s);
    EXPECT_TRUE(screen.alerts().empty());

    // The box goes on offering a scan after the wrong code, yet the typing page must stay, because
    // it already exists.
    begin(box.identifier);
    *screen.tap("manualButton");
    world.advance(1s);
    *screen.type(wrongPinOf(box));
    ASSERT_TRUE(waitFor("That code is wrong"));
    *screen.type(pinOf(box));
    EXPECT_TRUE(waitFor("Send Password"));
}

TEST_F(ProximityAutoFill, AGivenPINIsTriedOnce) {
    const SimulatedThing box = askingBox({"--scan"});
    begin(box.identifier, {{"pin", "never-right"}});
    // The box offers a scan, but a card that came with a PIN falls back to the typing page.
    ASSERT_TRUE(waitFor("PINAuth"));
    world.advance(20s);
    EXPECT_EQ(tries(), 1);
    EXPECT_EQ(phone.device.log->count("never-right"), 0);

    // The first card keeps the box showing its PIN, and makes it wait.
    for (int count = 0; count < 2; ++count) *screen.type(wrongPinOf(box));
    TestProgram& other = screen.addRequester("com.example.other");
    screen.raise(other, {"com.velmar.Cardstage", autoFillCard},
                 {.userInfo = {{"deviceIdentifier", box.identifier.text()}, {"pin", pinOf(box)}}});
    world.advance(1s);
    press("Continue");
    // One try of the given PIN and two typed ones make 3. The second card holds its right PIN back
    // while the box throttles, and sends it as the fourth once the wait is over.
    EXPECT_EQ(tries(), 3);
    EXPECT_TRUE(waitFor("Send Password", 10s));
    EXPECT_EQ(tries(), 4);
}

TEST_F(ProximityAutoFill, TheBoxHearsOfACancelAndOfARefusedPasscode) {
    // The first round cancels in the picker itself. The second sets a passcode, so Cancel refuses
    // the authentication before the picker is presented; the box must hear the same -6723.
    for (const std::string name : {"picker", "passcode"}) {
        SCOPED_TRACE(name);
        if (name == "passcode") phone.device.run([] { *DeviceLock().setPasscode(asBytes("246810"), 1); });
        const SimulatedThing box = askingBox({"--name", name});
        begin(box.identifier);
        *screen.type(pinOf(box));
        press("Cancel");
        EXPECT_TRUE(screen.shows("No password was sent"));
        screen.savePage("cancelled");
        press("Done");
        const std::string said = saidBy(box);
        EXPECT_THAT(said, HasSubstr("-6723"));
        // The first and the last match are at the same place, so the box was not told twice.
        EXPECT_EQ(said.find("got no"), said.rfind("got no"));
        EXPECT_TRUE(screen.alerts().empty());
    }
}

TEST_F(ProximityAutoFill, WhateverIsUpGivesWayToAFailure) {
    // Each name is also the text that shows the stage has been reached. "Passcode" has to be last,
    // because the passcode stays set on the phone.
    for (const std::string stage : {"Scanner", "PINAuth", "Send Password", "Passcode"}) {
        SCOPED_TRACE(stage);
        if (stage == "Passcode") phone.device.run([] { *DeviceLock().setPasscode(asBytes("246810"), 1); });
        const SimulatedThing box = askingBox(stage == "Scanner" ? Arguments{"--scan"} : Arguments{"--name", stage});
        begin(box.identifier);
        // The picker and the passcode prompt come only after pairing, so these two stages need the
        // right PIN first.
        if (stage == "Send Password" || stage == "Passcode") *screen.type(pinOf(box));
        ASSERT_TRUE(waitFor(stage));
        // The box ends the session while the picker has no result yet, so sessionCompleted must
        // replace whatever is up with the failure.
        box.type("cancel");
        world.advance(1s);
        EXPECT_TRUE(screen.shows("Sending failed")) << screen.text();
        screen.savePage("failed");
        press("Done");
        EXPECT_TRUE(screen.alerts().empty());
    }

    // No box has this address, so the discovery finds nothing and sessionStart fails by itself.
    raise(autoFillCard, {{"deviceAddress", "0123456789ab"}});
    press("Continue");
    EXPECT_TRUE(screen.shows("Sending failed"));
}

TEST_F(ProximityAutoFill, APasswordThatDoesNotArriveIsNoSuccess) {
    const SimulatedThing box = askingBox();
    begin(box.identifier);
    *screen.type(pinOf(box));
    ASSERT_TRUE(waitFor("Send Password"));
    // The box hangs once the picker is up, so the password goes out but is never confirmed. The
    // Done page that came first has to change into a failure.
    box.program.run([] { Program::current().mainQueue->async([] { Semaphore().wait(40s); }); });  // it hangs
    press("Send Password");
    EXPECT_TRUE(waitFor("Sending failed"));
    world.advance(40s);
}

TEST_F(ProximityAutoFill, TestModeTwoFailsAndAnInternalBuildSaysWhy) {
    phone.device.setFact(facts::internalBuild, true);
    raise(autoFillCard, testMode(2));
    screen.savePage("internal");
    press("Continue");
    *screen.type("1234");
    // In a test mode the card judges the code itself: "1234" is wrong, and "7315" opens the
    // picker.
    ASSERT_TRUE(waitFor("That code is wrong", 1s));
    *screen.type("7315");
    press("ada (films.example)");
    press("Send Password");
    // The choice succeeds, and showDoneUI then puts the test error in its place. An internal build
    // shows the reason and a button to report it.
    EXPECT_THAT(textOf("descriptionLabel"), HasSubstr("Test error case"));
    *screen.tap("reportBugButton");
    EXPECT_THAT(openedURLs(), ElementsAre(HasSubstr("Title=AutoFill%3A%20Test%20error%20case")));
    press("Done");

    // The preference takes the report button away although the build is still internal, so the tap
    // must fail.
    phone.device.setPreference("rafHideQBK", 1);
    raise(autoFillCard, testMode(1));
    EXPECT_FALSE(screen.tap("reportBugButton"));
}

TEST_F(ProximityAutoFill, EveryWayOut) {
    expectEveryWayOut(
        {.className = autoFillCard, .userInfo = {{"deviceAddress", "00"}, {"peerContactID", "Sam"}, {"pin", "1234"}}});
    // Here the ways out are tried right after the code; the next call first lets two seconds pass,
    // so that the picker is up.
    expectEveryWayOut({.className = autoFillCard,
                       .userInfo = testMode(1),
                       .walk = [&] { press("Continue"), *screen.type("7315"); },
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
    // These three only cancel the picker.
    expectEveryWayOut({.className = autoFillCard,
                       .userInfo = testMode(1),
                       .walk = [&] { press("Continue"), *screen.type("7315"), world.advance(2s); },
                       .ignored = {WayOut::closeButton, WayOut::tapBeside, WayOut::swipe}});
}

// The seed decides the order of tasks, and when the box goes or the user leaves.
TEST(ProximityAutoFillInAnyOrder, NothingIsLeftAndSuccessIsTrue) {
    const Seeds seeds(16);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        AutoFillWorld all(seed);
        Random random(seed);
        const bool scans = random.below(2);
        const SimulatedThing box = all.askingBox(scans ? Arguments{"--scan"} : Arguments());
        all.begin(box.identifier);
        const std::string pin = all.pinOf(box);
        // Results are ignored because the disturbance may already have taken away the scanner, the
        // code field or the button.
        std::vector<Task> steps{[&] { std::ignore = scans ? all.screen.scan(pin) : all.screen.type(pin); },
                                [&] { std::ignore = all.screen.tap("Send Password"); }};
        // The position 0, 1 or 2 puts the disturbance before the code, between the steps or after
        // both. It either kills the box or sends the user home.
        steps.insert(steps.begin() + random.below(3),
                     [&] { random.below(2) ? box.program.kill() : void(all.screen.pressHomeButton().error()); });
        for (const Task& step : steps) {
            step();
            // One factor is 0 or 1, so about half of the steps follow each other with no time
            // between; the others wait up to 499 ms.
            all.world.advance(random.below(2) * random.below(500) * 1ms);
        }
        // Long enough for a session with a dead box to give up. A card that is still there must
        // have reached its Done page, and any other page means that it is stuck.
        all.world.advance(45s);
        if (!all.screen.alerts().empty()) {
            EXPECT_EQ(all.screen.topPage(), "Done");
            // Checks both directions: no success without the password on the box, and no failure
            // when the box has it.
            EXPECT_EQ(all.screen.shows("Password sent"), all.saidBy(box).find(gotPassword) != std::string::npos);
            all.press("Done");
        }
        // The old box may have survived; it goes before the next one asks.
        box.program.kill();
        EXPECT_EQ(all.afterwards(), std::vector<std::string>{"the next box has the password"});
    }
}

}  // namespace
