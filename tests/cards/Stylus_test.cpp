/*
 * Checks how a tablet pairs a stylus, with a card for the first one and a pill at other times. The
 * first tests run the daemon's own stylus agent against simulated styluses and follow whole
 * pairings. The later ones put StylusScript in the agent's place and call the methods of the card
 * and the pill directly, which allows orders and moments that a simulated stylus would hardly
 * produce. Both kinds share StylusTablet. In the scripted tests a program must have connected
 * before anything can be said to it.
 */
#include "Cardstage/R509Setup/R509SetupViewControllerProxy.h"
#include "Daemon/stylus-setup/SDR509SetupAgent.h"
#include "pillglass/Pillglass.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/kondu/Listener.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/cards/CardWorld.h"
#include "vuvidir/SDKonduDaemonProtocol.h"
#include "vuvidir/SFR509Protocols.h"

namespace {

using testing::HasSubstr;

constexpr const char* stylusCard = "Cardstage.R509SetupViewControllerProxy";
// In these tests a stylus that is given this data asks for consent before it pairs.
constexpr const char* sixteenBytes = "000102030405060708090a0b0c0d0e0f";

// A tablet with the real card and the real pill.
struct StylusTablet : CardWorld {
    // Stylus adds the agent through these rows. ScriptedStylus adds none, which leaves the service
    // name to its script.
    explicit StylusTablet(std::vector<AddRows> more = {}, std::uint64_t seed = 0)
        : CardWorld(stylusCards(), seed, {"tablet"}, std::move(more)) {}

    bool isEmpty() { return screen.text().empty(); }
    std::vector<std::string> paired() {
        std::vector<std::string> names;
        for (const auto& thing : bluetooth::PairedThings(phone.device.device).all()) names.push_back(thing.name);
        return names;
    }

    // Installed but not started. With the agent it comes up when a pill is needed, and the
    // scripted tests start it themselves.
    TestProgram& pillglass = phone.device.install(builtManifest(kSFPillglassIdentifier), pillglassMain);
};

struct Stylus : testing::Test, StylusTablet {
    Stylus() : StylusTablet({addStylusRows}) {}
};

TEST_F(Stylus, TheFirstPairsInACardAndLaterShowsItsChargeInAPill) {
    const SimulatedThing stylus = simulate(phone, {"stylus", "--battery", "64"});
    ASSERT_TRUE(waitFor("Write and draw on this tablet."));
    screen.savePage("paired");
    // The card closes by itself within this time and must leave no controller behind.
    world.advance(2s);
    EXPECT_TRUE(isEmpty()) << screen.text();
    EXPECT_THAT(saidBy(stylus), HasSubstr("paired."));
    EXPECT_EQ(controllersAlive(), 0u);

    // Attaches a stylus that is already paired: the pill shows the 64 given as its battery level
    // and is gone again within four seconds.
    const auto expectCharge = [&] {
        stylus.type("detach");
        stylus.type("attach");
        ASSERT_TRUE(waitFor("64%"));
        EXPECT_TRUE(screen.shows("Velmar Quillo"));
        world.advance(4s);
        EXPECT_TRUE(isEmpty()) << screen.text();
    };
    expectCharge();
    stylus.type("detach");
    phone.turnScreenOffAndOn();
    world.advance(1s);
    // With the stylus detached and the screen turned off, the pill's program ends normally. The
    // next attach has to start it again, which makes two starts.
    EXPECT_EQ(pillglass.exitStatuses(), std::vector{0});
    expectCharge();
    EXPECT_EQ(pillglass.starts(), 2);
}

TEST_F(Stylus, OneThatNeedsConsentAsksWhenItHasTurnedOnce) {
    const SimulatedThing stylus = simulate(phone, {"stylus", "--data", sixteenBytes});
    ASSERT_TRUE(waitFor("Pair this stylus"));
    // The button does not take a tap yet. It does one second later, when the stylus on the card
    // has turned.
    EXPECT_FALSE(screen.tap("Pair"));
    screen.savePage("connecting");
    world.advance(1s);
    screen.savePage("asking");
    ASSERT_TRUE(screen.tap("Pair"));
    ASSERT_TRUE(waitFor("Paired"));
    EXPECT_THAT(saidBy(stylus), HasSubstr("paired with the passkey"));

    // Another stylus is paired already, so this one asks in the pill and not in a card.
    const SimulatedThing next = simulate(phone, {"stylus", "--name", "Next", "--data", sixteenBytes});
    ASSERT_TRUE(waitFor("Tap to pair"));
    screen.savePage("asking");
    ASSERT_TRUE(screen.tap("Velmar Quillo"));
    ASSERT_TRUE(waitFor("80%"));
    EXPECT_THAT(saidBy(next), HasSubstr("paired with the passkey"));
}

TEST_F(Stylus, OneThatGoesTooEarlyIsToldAndLeavesTheScreenFree) {
    const SimulatedThing stylus = simulate(phone, {"stylus", "--data", sixteenBytes});
    ASSERT_TRUE(waitFor("Pair this stylus"));
    world.advance(2s);
    // Detached before the user has answered, which must end in a message that goes away by itself.
    stylus.type("detach");
    ASSERT_TRUE(waitFor("Pairing failed"));
    screen.savePage("failed");
    world.advance(2s);
    EXPECT_TRUE(isEmpty()) << screen.text();

    phone.device.setFact(facts::uiLocked, true);
    stylus.type("attach");
    ASSERT_TRUE(waitFor("Unlock to pair"));
    screen.savePage("locked");
    // The prompt must go with the stylus, although the tablet is still locked.
    stylus.type("detach");
    world.advance(1s);
    EXPECT_FALSE(screen.shows("Unlock to pair"));
}

TEST_F(Stylus, AnotherOneOnALockedTabletAsksAfterTheUnlockAndOnlyTheAnswerCostsThePairing) {
    simulate(phone, {"stylus", "--name", "Own"});
    ASSERT_TRUE(waitFor("Write and draw on this tablet."));
    world.advance(2s);
    phone.device.setFact(facts::uiLocked, true);
    simulate(phone, {"stylus", "--name", "Next", "--data", sixteenBytes});
    // The second round locks the tablet again while the consent prompt is up. The unlock prompt
    // must come back, and the consent prompt after it.
    for (int round = 0; round < 2; ++round) {
        phone.device.setFact(facts::uiLocked, true);
        ASSERT_TRUE(waitFor("Unlock to pair"));
        phone.device.setFact(facts::uiLocked, false);
        ASSERT_TRUE(waitFor("Tap to pair"));
        EXPECT_FALSE(screen.shows("Unlock to pair"));
    }
    // Up to here "Next" has only asked, so the old pairing still stands. The tap below is what
    // replaces it.
    EXPECT_EQ(paired(), std::vector<std::string>{"Own"});
    ASSERT_TRUE(screen.tap("Velmar Quillo"));
    ASSERT_TRUE(waitFor("80%"));
    EXPECT_EQ(paired(), std::vector<std::string>{"Next"});
}

TEST_F(Stylus, NoPromptOutlivesTheDaemonThatHasAsked) {
    simulate(phone, {"stylus"});
    ASSERT_TRUE(waitFor("Write and draw on this tablet."));
    world.advance(2s);
    simulate(phone, {"stylus", "--name", "Next", "--data", sixteenBytes});
    ASSERT_TRUE(waitFor("Tap to pair"));
    // The daemon that asked for the prompt goes while the prompt is up, so nobody is left to take
    // an answer.
    phone.conveyd.restart();
    world.advance(5s);
    EXPECT_TRUE(isEmpty()) << screen.text();
}

// Whatever the user and two styluses do, in the end nothing stays on the screen, and the next attach works.
TEST(StylusCardsInAnyOrder, NothingStaysAndTheNextAttachWorks) {
    const Seeds seeds(8);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(seed);
        StylusTablet run({addStylusRows}, seed);
        Random random(seed);
        const SimulatedThing styluses[] = {
            run.simulate(run.phone, {"stylus"}),
            run.simulate(run.phone, {"stylus", "--name", "Next", "--data", sixteenBytes})};
        for (int step = 0; step < 20; ++step) {
            // The coin and the stylus are drawn in each step, even if the chosen event uses
            // neither. The events are built anew each time because they capture both.
            const bool coin = random.number() % 2;
            const SimulatedThing& stylus = styluses[random.number() % 2];
            const Task events[] = {
                [&] { stylus.type("attach"); },
                [&] { stylus.type("detach"); },
                [&] { std::ignore = run.screen.tap(coin ? "Pair" : "Velmar Quillo"); },
                [&] { std::ignore = coin ? run.screen.tap("Close") : run.screen.tapBeside(); },
                [&] { std::ignore = run.screen.drag(coin ? -40 : 150), std::ignore = run.screen.drop(coin ? -1 : 1); },
                [&] { run.phone.device.setFact(facts::uiLocked, coin); },
                [&] { run.phone.turnScreenOffAndOn(); },
                [&] { coin ? run.pillglass.kill() : run.phone.conveyd.restart(); },
            };
            events[random.number() % std::size(events)]();
            // Pauses of up to 1499 ms let events fall into the middle of animations and pairings
            // as well as after them.
            run.world.advance(random.number() % 1500 * 1ms);
        }
        // Unlocked and with both styluses detached, the tablet has no more reason to show
        // anything, so whatever is left after a minute is stuck.
        run.phone.device.setFact(facts::uiLocked, false);
        for (const SimulatedThing& stylus : styluses) stylus.type("detach");
        run.world.advance(60s);
        ASSERT_TRUE(run.isEmpty()) << run.screen.text();

        styluses[random.number() % 2].type("attach");
        // Either stylus may or may not be paired by now, so the test waits for the name and not
        // for a particular page.
        ASSERT_TRUE(run.waitFor("Velmar Quillo"));
    }
}

// In the place of conveyd's agent: what it never says can be said too, and at any moment.
struct StylusScript final : SDKonduDaemonProtocol, SDR509AgentProtocol {
    using Lines = std::map<std::string, std::shared_ptr<kondu::Connection>>;

    // Listens under the agent's service name, so the card and the pill connect to this object as
    // they would to the agent.
    StylusScript() : listener_(kondu::Listener::named(std::string(kSFR509SetupServiceName), SFMainQueue())) {
        listener_->accepted = [this](const std::shared_ptr<kondu::Connection>& line) {
            // The deleter does nothing because the script belongs to conveyd. Without it, the end
            // of a connection would delete the script.
            line->exportObject<SDR509AgentProtocol>(std::shared_ptr<SDR509AgentProtocol>(this, [](auto*) {}));
            line->incoming = [this](std::shared_ptr<kondu::Target> agent, kondu::Call call) {
                // One connection carries calls of two protocols. Those that the daemon's protocol
                // knows are sent to it, and the others stay with the agent's protocol that was
                // exported above.
                if (kondu::interfaceOf<SDKonduDaemonProtocol>().find(call.method))
                    agent = kondu::targetOf<SDKonduDaemonProtocol>(
                        std::shared_ptr<SDKonduDaemonProtocol>(this, [](auto*) {}));
                agent->receive(std::move(call));
            };
            // A program that connects again replaces its former line, so the tests speak to the
            // latest connection.
            lines[line->peer().bundle] = line;
            // Comes last, so that no call arrives before the handlers are set.
            line->resume();
        };
        listener_->resume();
    }

    // Agrees at once and without an error, so that the program can go on.
    void establishConnectionWithCompletionHandler(kondu::Reply<Error> completion) override { completion({}); }
    void enableBluetoothTapped() override { taps.emplace_back("Bluetooth"); }
    void pairTapped() override { taps.emplace_back("pair"); }

    Lines lines;
    std::vector<std::string> taps;

private:
    const std::shared_ptr<kondu::Listener> listener_;
};

struct ScriptedStylus : testing::Test, StylusTablet {
    using UI = SFR509UIProtocol;
    using Operation = void (UI::*)();

    // The pill's program needs this second to connect, because toPill looks up its line.
    ScriptedStylus() {
        pillglass.start();
        world.advance(1s);
    }

    // Runs inside conveyd, where the connections live, and then lets the message take effect. The
    // program must have connected, as at() throws for an unknown one. For the card this means that
    // it has to be raised first.
    void say(const char* program, const std::function<void(UI&)>& words) {
        phone.conveyd.run([&] { words(*script.lines.at(program)->remote<UI>()); });
        world.settle();
    }
    void toPill(Operation operation) {
        say("com.velmar.Vuvidir.Pillglass", [&](UI& ui) { (ui.*operation)(); });
    }
    void toCard(Operation operation) {
        say("com.velmar.Cardstage", [&](UI& ui) { (ui.*operation)(); });
    }
    // The level is a fraction, so 0.64 shows as "64%". If it is not known, the pill says
    // "Connecting…" instead.
    void tell(const char* program, double level, bool known = true) {
        say(program, [&](UI& ui) { ui.updateDeviceInfoWithName("Quill", level, known, UI::top, 0); });
    }
    void tellPill(double level, bool known = true) { tell("com.velmar.Vuvidir.Pillglass", level, known); }
    void tellCard(double level, bool known = true) { tell("com.velmar.Cardstage", level, known); }

    // Takes the taps out of the script, so each call returns those since the last one.
    std::vector<std::string> takeTaps() {
        world.settle();
        return phone.conveyd.run([&] { return std::exchange(script.taps, {}); });
    }

    // Created inside conveyd and kept by it. The initialiser runs before the constructor's body,
    // so the service name is taken by the time the pill's program starts.
    StylusScript& script = *phone.conveyd.keep(phone.conveyd.run([] { return std::make_shared<StylusScript>(); }));
};

TEST_F(ScriptedStylus, WhatIsAskedForWhileAPillIsUpFollowsIt) {
    // The operations in first set the scene and those in then change it, with no time advanced in
    // between. In "only the later of two" the charge and the consent both wait behind the unlock
    // prompt, the consent takes the place of the charge, and it shows once the prompt is
    // dismissed. A null shownNext means that the screen ends up empty.
    struct Case {
        const char* name;
        std::vector<Operation> first, then;
        const char* shownNext;
    };
    const Operation unlock = &UI::showUnlockPrompt, charging = &UI::showChargingStatus,
                    consent = &UI::showPairConsentPrompt, started = &UI::showPairingStarted;
    const Case cases[] = {
        {"charging after the unlock prompt", {unlock, charging}, {&UI::dismissUnlockPrompt}, "64%"},
        {"only the later of two", {unlock, charging, consent}, {&UI::dismissUnlockPrompt}, "Tap to pair"},
        {"the pairing's start", {unlock, started}, {&UI::dismissUnlockPrompt}, "Connecting…"},
        {"the one that is up is not repeated", {unlock, unlock}, {&UI::dismissUnlockPrompt}, nullptr},
        {"one that is just going is", {unlock}, {&UI::dismissUnlockPrompt, unlock}, "Unlock to pair"},
        {"one that was taken back is not",
         {unlock, charging},
         {&UI::dismissChargingStatus, &UI::dismissUnlockPrompt},
         nullptr},
        {"an unlock prompt sends the charge away", {charging}, {unlock}, "Unlock to pair"},
        {"and may be taken back", {charging}, {unlock, &UI::dismissUnlockPrompt}, nullptr},
        {"consent right after a failure", {charging}, {&UI::showPairingFailure, consent}, "Tap to pair"},
        {"a failure ends what was to follow", {unlock, consent}, {&UI::showPairingFailure}, nullptr},
        {"Bluetooth is not remembered", {unlock, &UI::showEnableBluetoothPill}, {&UI::dismissUnlockPrompt}, nullptr},
    };
    // Said once for all cases, since the pill keeps the level between them.
    tellPill(0.64);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        for (const Operation operation : each.first) toPill(operation);
        for (const Operation operation : each.then) toPill(operation);
        world.advance(500ms);
        if (each.shownNext)
            EXPECT_TRUE(screen.shows(each.shownNext)) << screen.text();
        else
            EXPECT_TRUE(isEmpty()) << screen.text();

        // A failure removes the pill that is up and the one that waits, so the next case starts
        // from an empty screen.
        toPill(&UI::showPairingFailure);
        world.advance(500ms);
        ASSERT_TRUE(isEmpty()) << screen.text();
    }
}

TEST_F(ScriptedStylus, ThePillShowsTheChargeAndGoesAfterThreeSeconds) {
    tellPill(0, false);
    toPill(&UI::showChargingStatus);
    EXPECT_TRUE(screen.shows("Connecting…"));
    screen.savePage("connecting");
    world.advance(2s);
    // Two seconds of the first pill's time have gone. It still shows 2.9 seconds after this point,
    // so the three seconds must have started again.
    tellPill(0.1);
    toPill(&UI::showSubsequentPairSuccess);
    EXPECT_TRUE(screen.shows("10%"));
    screen.savePage("nearly empty");
    tellPill(0.8);
    EXPECT_TRUE(screen.shows("80%"));
    screen.savePage("charge");
    world.advance(2900ms);
    EXPECT_TRUE(screen.shows("80%"));
    world.advance(500ms);
    EXPECT_TRUE(isEmpty());
}

TEST_F(ScriptedStylus, ThePillTakesTapsAndSwipesUpwards) {
    toPill(&UI::showEnableBluetoothPill);
    screen.savePage("Bluetooth");
    ASSERT_TRUE(screen.tap("nameLabel"));
    EXPECT_EQ(takeTaps(), std::vector<std::string>{"Bluetooth"});
    toPill(&UI::dismissBTPrompt);
    world.advance(500ms);

    toPill(&UI::showPairConsentPrompt);
    *screen.drag(-10), *screen.drop(-1);
    // A drag of -10 is too short to send the pill away, while the -40 below is enough.
    world.advance(500ms);
    EXPECT_TRUE(screen.shows("Tap to pair"));
    *screen.drag(-40), *screen.drop(-1);
    world.advance(500ms);
    EXPECT_TRUE(isEmpty());

    toPill(&UI::showPairConsentPrompt);
    screen.home.kill();
    world.advance(1s);
    toPill(&UI::showPairConsentPrompt);
    EXPECT_TRUE(screen.shows("Tap to pair")) << "also after the home process has restarted";
}

TEST_F(ScriptedStylus, ThePillsProgramWaitsForTheHomeScreen) {
    phone.device.setFact(facts::homeScreen, false);
    // Forgets the connection that the constructor waited for, so that a new one would be noticed.
    // It is done inside conveyd, which also fills the map.
    phone.conveyd.run([&] { script.lines.clear(); });
    pillglass.restart();
    world.advance(12s);
    EXPECT_TRUE(script.lines.empty());
    phone.device.setFact(facts::homeScreen, true);
    world.advance(5s);
    // Works only if the program has connected by now, so it checks the connection as well as the
    // pill.
    toPill(&UI::showUnlockPrompt);
    EXPECT_TRUE(screen.shows("Unlock to pair"));
}

TEST_F(ScriptedStylus, OnAPhoneThePillEndsAtOnce) {
    // A device of the default kind, where StylusTablet asks for a tablet. Its program must end
    // normally as soon as it is started.
    AgentDevice& other = addAgents("Other phone");
    TestProgram& onPhone = other.device.install(builtManifest(kSFPillglassIdentifier), pillglassMain);
    onPhone.start();
    EXPECT_EQ(onPhone.exitStatuses(), std::vector{0});
}

TEST_F(ScriptedStylus, TheCardAsksOnceWhenAskedToAndTurned) {
    // The button needs both the request for consent and the finished turn. At 500 ms the request
    // comes before the turn is over, at 1500 ms after it, and in both cases the button works 600
    // ms later.
    for (const Duration askedAfter : {Duration(500ms), Duration(1500ms)}) {
        const auto alert = raise(stylusCard);
        tellCard(0.5);
        toCard(&UI::showPairingStarted);
        world.advance(askedAfter);
        EXPECT_FALSE(screen.tap("Pair"));
        toCard(&UI::showPairConsentPrompt);
        world.advance(600ms);
        ASSERT_TRUE(screen.tap("Pair"));
        EXPECT_EQ(takeTaps(), std::vector<std::string>{"pair"});

        // The user has already answered, so asking again must not bring the button back.
        toCard(&UI::showPairConsentPrompt);
        world.advance(2s);
        EXPECT_FALSE(screen.tap("Pair"));
        toCard(&UI::showPairingSuccess);
        EXPECT_TRUE(screen.shows("Quill · 50%"));
        world.advance(2s);
        EXPECT_TRUE(alert->hasEnded());
    }
}

TEST_F(ScriptedStylus, EveryWayOutOfTheCard) {
    const Task start = [&] {
        tellCard(0, false);
        toCard(&UI::showPairingStarted);
        world.advance(500ms);
    };
    // Once the pairing has started, the home button no longer ends the card.
    expectEveryWayOut({.className = stylusCard, .walk = start, .ignored = {WayOut::homeButton}});
    // Before it shows anything, only these end it.
    expectEveryWayOut(
        {.className = stylusCard, .walk = [] {}, .ignored = {WayOut::closeButton, WayOut::tapBeside, WayOut::swipe}});

    const auto alert = raise(stylusCard);
    toCard(&UI::showPairingStarted);
    // The name and the level arrive after the start of the pairing, and the card must show its
    // page all the same.
    tellCard(0.5);
    EXPECT_TRUE(screen.shows("Pair this stylus")) << "although its state came late";
    toCard(&UI::stopUIService);
    EXPECT_EQ(alert->events.back(), "invalidated with an error");
}

}  // namespace
