/*
 * Pairs the simulated phone with a simulated TV box through the card, and walks the same pages in
 * test mode, where no box is needed and each step takes one second. With a box, the tests type on
 * the screen the PIN that the box says it shows. The last one shuffles tasks by seed and lets the
 * box cancel at different moments, then compares what the two sides say.
 */
#include "Cardstage/PINPair/PINPairMainController.h"

#include "platform/testing/Seeds.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::HasSubstr;

struct PINPair : testing::Test, CardWorld {
    PINPair() : CardWorld(pinPairCards()) {}

    void reachCodePageInTestMode(const char* flags) {
        raise("PINPairMainController", {{"testParams", flags}});
        *screen.tap("Pair");
        world.advance(1s);
    }
};

TEST_F(PINPair, PairsWithABoxAfterAWrongCode) {
    const SimulatedThing box = simulate(phone, {"tv-box", "--name", "Box", "--pair"});
    ASSERT_TRUE(waitFor("Pair"));
    *screen.tap("Pair");
    ASSERT_TRUE(waitFor("Auth"));
    // The wrong code must differ from the box's PIN, which could itself be 0000; then 0001 is
    // typed.
    const std::string pin = numberAfter(box, "shows the PIN ");

    *screen.type(pin == "0000" ? "0001" : "0000");
    ASSERT_TRUE(waitFor("That code is wrong"));
    world.advance(5s);
    *screen.type(pin);
    ASSERT_TRUE(waitFor("Done"));
    EXPECT_TRUE(screen.shows("The TV box now knows this phone."));
    EXPECT_THAT(saidBy(box), HasSubstr("is paired with Phone"));
}

TEST_F(PINPair, FailsWhenTheBoxGoesOrIsNotNamed) {
    const SimulatedThing box = simulate(phone, {"tv-box", "--pair"});
    ASSERT_TRUE(waitFor("Pair"));
    *screen.tap("Pair");
    ASSERT_TRUE(waitFor("Auth"));
    box.program.kill();
    ASSERT_TRUE(waitFor("Pairing failed"));
    screen.savePage("failed");
    *screen.tap("OK");
    world.advance(1s);

    // Raised without user info, the card has no identifier to pair with and must end in the same
    // failure.
    raise("PINPairMainController");
    *screen.tap("Pair");
    EXPECT_TRUE(waitFor("Pairing failed"));
}

TEST_F(PINPair, TestModeTakesASecondForEachStep) {
    raise("PINPairMainController", {{"testParams", "2"}});
    *screen.tap("Pair");
    EXPECT_FALSE(screen.tap("Pair"));
    screen.savePage("connecting");
    // The code page comes after exactly 1000 ms: at 999 the start page is still on top.
    world.advance(999ms);
    EXPECT_EQ(screen.topPage(), "Start");
    world.advance(1ms);

    *screen.type("1234");
    screen.savePage("checking");
    world.advance(1s);
    EXPECT_EQ(screen.element("infoLabel").properties.at("color"), "red");
    EXPECT_EQ(textOf("pinEntryView"), "");
    screen.savePage("wrong");

    *screen.type("7315");
    world.advance(1s);
    EXPECT_THAT(screen.text(), HasSubstr("-6722"));
}

// Four digits fit, and the fourth starts the check. Of 7 and 3159 the boxes keep 7315; the 9, the
// backspace and the 0 change nothing.
TEST_F(PINPair, TheBoxesTakeWhatFitsAndNothingWhileChecking) {
    reachCodePageInTestMode("1");
    *screen.type("éa");
    EXPECT_EQ(textOf("pinEntryView"), "");

    *screen.type("7");
    *screen.type("3159");
    *screen.pressBackspace();
    *screen.type("0");
    EXPECT_EQ(textOf("pinEntryView"), "7315");
    world.advance(1s);
    EXPECT_TRUE(screen.shows("Paired"));
}

TEST_F(PINPair, EveryWayOut) {
    expectEveryWayOut({.className = "PINPairMainController"});
    // The second run leaves the card while the code is being checked; there a tap beside it and a
    // swipe are expected to do nothing.
    expectEveryWayOut({.className = "PINPairMainController",
                       .userInfo = {{"testParams", "1"}, {"osVersion", 5}},
                       .walk = [&] { *screen.tap("Pair"), world.advance(2s), *screen.type("7315"); },
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

// The seed decides the order of tasks, and when the box goes, if it does.
TEST(PINPairInAnyOrder, TheCardSaysPairedWhenTheBoxDoes) {
    const Seeds seeds(12);
    int pairings = 0;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        CardWorld all(pinPairCards(), seed);
        Random random(seed);
        const SimulatedThing box = all.simulate(all.phone, {"tv-box", "--pair"});
        ASSERT_TRUE(all.waitFor("Pair"));
        std::vector<Task> steps{[&] { *all.screen.tap("Pair"), all.world.advance(random.below(900) * 1ms); },
                                [&] { std::ignore = all.screen.type(all.numberAfter(box, "shows the PIN ")); }};
        // In about two of three cases the box cancels, either at index 1, before the PIN is typed,
        // or at index 2, after it.
        if (random.below(3)) steps.insert(steps.begin() + 1 + random.below(2), [&] { box.type("cancel"); });
        for (const Task& step : steps) step();
        all.world.advance(40s);

        const bool isPaired = all.saidBy(box).find("is paired with Phone") != std::string::npos;
        EXPECT_EQ(all.screen.shows("Paired"), isPaired) << all.screen.text();
        pairings += isPaired;
        *all.screen.pressHomeButton();
        all.world.advance(1s);
        EXPECT_THAT(all.leftovers(), testing::IsEmpty());
        box.program.kill();
        all.phone.turnScreenOffAndOn();
        // A new box must raise the card again, which shows that the last pairing left nothing in
        // its way.
        all.simulate(all.phone, {"tv-box", "--name", "Next", "--pair"});
        EXPECT_TRUE(all.waitFor("Pair"));
    }
    // If no seed had paired, the comparison above would have held with both sides false and proved
    // little.
    EXPECT_GT(pairings, 0);
}

}  // namespace
