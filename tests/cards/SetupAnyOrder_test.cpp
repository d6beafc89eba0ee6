/*
 * Plays three setup cards through random sequences of user input, movement and misfortunes, and
 * checks each claim of success against the device itself. The table of kinds hides how the cards
 * differ: each entry brings its own device and returns it as a Peer, a set of callbacks through
 * which SetupRun moves the device, reads its code and asks for its settings. play() comes first
 * and afterwards() second, since the latter looks at what the first card left and then completes
 * another setup. The seed picks the kind and drives the random choices.
 */
#include <random>

#include "Cardstage/QRASetup/QRASetupMainController.h"
#include "Cardstage/Repair/RepairMainController.h"
#include "Cardstage/TelvaneSetup/TelvaneSetupMainController.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/cards/SetupCardWorld.h"

namespace {

using Texts = std::vector<std::string>;

// What a card deals with, as its test sees it.
struct Peer {
    Uuid identifier;
    std::function<void(double metres)> move;
    // Asks the device and not the card, so that the card's word can be checked.
    std::function<bool()> hasSettings;
    // Gives an empty text for a device that has no code, such as the speaker.
    std::function<std::string()> code;
};

// The last member is a plain function pointer, so the lambdas in the table may not capture
// anything.
struct Kind {
    const char *card, *startButton, *success;
    Peer (*bring)(SetupCardWorld& w, const std::string& name);
};

Peer bringThing(SetupCardWorld& w, const char* kind, const std::string& name) {
    const SimulatedThing thing = w.bring({kind, "--name", name});
    // The callbacks hold the world by reference and the thing by value, so a Peer must not outlive
    // its world.
    return {thing.identifier, [&w, thing](double metres) { w.moveThing(thing, w.phone, metres); },
            [&w, thing] { return !w.savedBy(thing).empty(); }, [&w, thing] { return w.codeOf(thing); }};
}

Peer bringSpeaker(SetupCardWorld& w, const std::string& name) {
    AgentDevice& speaker = w.addAgents(name, {"audio-accessory", SetupCardWorld::kim});
    speaker.device.setFact(facts::followUpItems, Array{"x-wifi"});
    const auto move = [&w, &speaker](double metres) { w.setDistance(w.phone.device, speaker.device, metres); };
    move(0.3);
    const auto knowsNetwork = [&speaker] {
        // The repair has arrived when the speaker itself knows "Cabin", the phone's network.
        return speaker.app.run([] { return bool(WiFiCopyNetworkInfo({{kWiFiInfoName, "Cabin"}})); });
    };
    return {SetupCardWorld::bluetoothIDOf(speaker.device), move, knowsNetwork, [] { return ""; }};
}

const Kind kinds[] = {
    {"TelvaneSetupMainController", "Set Up", "The TV box is ready",
     [](auto& w, auto& name) { return bringThing(w, "tv-box", name); }},
    {"QRASetupMainController", "Connect", "Home audio is ready",
     [](auto& w, auto& name) { return bringThing(w, "home-audio", name); }},
    {"RepairMainController", "Repair", "The speaker works again", bringSpeaker},
};

class SetupRun : SetupCardWorld {
public:
    SetupRun(const Kind& kind, std::uint64_t seed)
        : SetupCardWorld(ui::CardClasses::joined({tvBoxSetupCards(), homeAudioSetupCards(), repairCards()}), seed),
          kind_(kind),
          random_(seed) {
        // Set in the body, and so after peer_ has been brought by its initialiser.
        phone.device.setPreference("saClientEnabled", 0);  // no card but these
        phone.device.setPreference("saPasscodeRequired", 0);
    }

    // Answers whether the card showed success.
    bool play() {
        letSightingsCome();
        const auto alert = raiseCard();

        // One step in five comes from this list. The misfortune stands in it twice, so it strikes
        // in 1/5 · 2/8 = 1/20 of the steps, and each of the others in 1/40.
        const Task seldom[] = {
            [&] { std::ignore = screen.type("0000"); },
            [&] { std::ignore = screen.drag(60); },
            [&] { std::ignore = screen.drop(); },
            [&] { std::ignore = screen.tapBeside(); },
            [&] { peer_.move(random_() % 2 ? 100 : 0.3); },
            [&] { std::ignore = screen.tap("Close"); },
            [&] { misfortunes_.strike(); },
            [&] { misfortunes_.strike(); },
        };
        // In a quarter of the runs the device is already out of reach when the user starts.
        if (random_() % 4 == 0) peer_.move(100);
        std::ignore = screen.tap(kind_.startButton);
        bool succeeded = false;
        for (int step = 0; step < 40 && !alert->hasEnded(); ++step) {
            random_() % 5 ? goOn(random_()) : seldom[random_() % std::size(seldom)]();
            world.advance(1ms * (random_() % 400));
            // Looked at after each step, so a card that claims success too early is caught even if
            // the settings arrive later.
            if (!screen.shows(kind_.success)) continue;
            succeeded = true;
            EXPECT_TRUE(peer_.hasSettings());
        }
        // Ended before the card is closed, so that no misfortune disturbs the closing or the setup
        // that follows.
        misfortunes_.endAll();
        if (!alert->hasEnded()) closeCard();
        if (misfortunes_.counts["power cut"] == 0) {
            EXPECT_EQ(std::ranges::count(alert->events, "invalidated"), 1) << testing::PrintToString(alert->events);
        }
        return succeeded;
    }

    // What is left of the card, how the next one ends, and what is left of that.
    Texts afterwards() {
        Texts seen = leftovers();
        // A device that already has its settings is replaced by a new one. Otherwise the same one
        // is brought back within reach, as the run may have left it 100 metres away.
        if (peer_.hasSettings())
            peer_ = kind_.bring(*this, "Next");
        else
            peer_.move(0.3);
        letSightingsCome();
        raiseCard();
        std::ignore = screen.tap(kind_.startButton);
        for (int step = 0; step < 60 && !screen.shows(kind_.success); ++step) {
            // The counter goes through choosing, typing the code and waiting in turn, so this
            // setup proceeds steadily instead of at random.
            goOn(step);
            world.advance(1s);
        }
        // On failure the screen's text takes the place of the success text and shows in the
        // mismatch. The caller expects exactly two entries, so anything left over fails as well.
        seen.push_back(screen.shows(kind_.success) ? kind_.success : screen.text());
        seen.push_back(peer_.hasSettings() ? "it has its settings" : "it has no settings");
        closeCard();
        std::ranges::move(leftovers(), std::back_inserter(seen));
        return seen;
    }

private:
    std::shared_ptr<TestAlert> raiseCard() {
        return raise(kind_.card, {{"deviceIdentifier", peer_.identifier.text()}});
    }

    // Does one of three things according to the remainder: 0 takes the picker's choice, 1 types
    // the code, 2 waits for up to 3999 ms. Input that does not suit the current page is ignored.
    void goOn(std::uint64_t way) {
        if (way % 3 == 0) std::ignore = screen.tap("chooseButton");
        if (way % 3 == 1) std::ignore = screen.type(peer_.code());
        if (way % 3 == 2) world.advance(1ms * (random_() % 4000));
    }

    void closeCard() {
        // Lets go of a drag that a random step may have left unfinished. The minute after it gives
        // the card time to come to its end page.
        std::ignore = screen.drop();
        world.advance(1min);
        std::ignore = screen.tap("Close");
        world.advance(2s);
    }

    const Kind& kind_;
    std::mt19937_64 random_;
    Misfortunes misfortunes_{world,
                             {facts::managedTopic, facts::radioTopic, facts::screenTopic}};  // of the phone alone
    // Has to stay below kind_, which its initialiser uses.
    Peer peer_ = kind_.bring(*this, "First");
};

// Whatever happens, a card that shows success tells the truth, and it ends once and leaves nothing behind. Afterwards
// the next card does what it would have done.
TEST(SetupAnyOrder, SuccessIsTrueAndTheCardEndsOnce) {
    const Seeds seeds(30);
    std::set<std::pair<std::string, bool>> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        const Kind& kind = kinds[seed % std::size(kinds)];
        SCOPED_TRACE(formatText("seed %llu, %s", seed, kind.card));
        SetupRun run(kind, seed);
        ends.emplace(kind.card, run.play());
        EXPECT_EQ(run.afterwards(), (Texts{kind.success, "it has its settings"}));
    }
    // Each of the three cards must have ended both with and without success, which makes six
    // pairs. Too few seeds cannot promise that.
    if (seeds.enoughForAllEnds) {
        EXPECT_EQ(ends.size(), 2 * std::size(kinds)) << testing::PrintToString(ends);
    }
}

}  // namespace
