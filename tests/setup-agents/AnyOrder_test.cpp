// Things come and go beside a phone with a watch, while a seed changes screen and lock, drops links and kills programs,
// and misfortunes befall both.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/power/PowerFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "tests/setup-agents/RemoteActors.h"
#include "vuvidir/Names.h"

// The address sanitizer's runtime looks this function up by its plain C name at startup; in a
// build without it nothing calls this. A small quarantine limits the memory held by freed blocks,
// and the interval of -1 stops the allocator from handing memory back to the system.
extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 4;
constexpr int movesInARun = 60;

// The watch's battery has it at the end and never before: news for a phone whose copy has taken all earlier levels.
constexpr std::int64_t lastWatchLevel = 100;

// Each of these must turn up at least once over all seeds. Otherwise the run could pass merely
// because its random moves never got that far.
constexpr const char* commonEnds[] = {
    "R417SetupMainController",
    "QuolmSetupMainController",
    "CuffinSetupViewControllerProxy",
    "ProximityPairingViewControllerProxy",
    "ProximityStatusViewControllerProxy",
    "battery of Headphone",
    "battery of Watch",
    RemoteActors::picker,
    "password prompt",
    "keyboard prompt",
    "password given",
    "no password given",
    "text typed",
    "request 0",
    "request -6727",
};

// The position here is the thing's key in things_. Two of a kind have different names, as the name
// decides the identifier.
const Arguments allThings[] = {
    {"speaker"},   {"speaker", "--name", "Hall"},
    {"new-phone"}, {"new-watch"},
    {"earbuds"},   {"earbuds", "--paired", "--name", "Own"},
};

using Texts = std::vector<std::string>;

class AgentRun : RemoteWorld {
public:
    AgentRun(std::uint64_t seed, std::map<std::string, int>& counts)
        : RemoteWorld(seed), random_(seed), counts_(counts) {
        // Starts one below the last level, which must stay unused until afterwards().
        watch_.device.setFact(facts::batteryLevel, lastWatchLevel - 1);
        EXPECT_FALSE(pair(phone_.device, watch_.device));
    }

    void play() {
        // Repeated entries set the odds: 3 of 12 draws toggle a thing, 2 take the cards away, and
        // 1 strikes with a misfortune.
        const std::function<void()> moves[] = {
            [&] { toggleThing(); },  [&] { toggleThing(); },      [&] { toggleThing(); },
            [&] { disturbThing(); }, [&] { phone_.takeCards(); }, [&] { phone_.takeCards(); },
            [&] { request(); },      [&] { changePhone(); },      [&] { changePhone(); },
            [&] { changeWatch(); },  [&] { killSomething(); },    [&] { misfortunes_.strike(); },
        };
        for (int move = 0; move < movesInARun && !testing::Test::HasFailure(); ++move) {
            moves[random_.below(std::size(moves))]();
            if (oneIn(2)) boxes_.move();
            // Between 0 and 1999 ms pass, so that a move often falls into the middle of what an
            // earlier one began.
            world.advance(random_.below(2000) * 1ms);
            look();
        }
        calmDown();
        // The yardstick is a world where no moves were played, worked out once for all seeds.
        // Whatever happened in a run, what follows must look the same as there.
        static const Texts inAKindWorld = [] {
            std::map<std::string, int> uncounted;
            return AgentRun(0, uncounted).afterwards();
        }();
        EXPECT_EQ(afterwards(), inAKindWorld);
    }

private:
    // Uses up one draw. A seed replays the same run only while draws are made in the same order,
    // so an added or moved call changes what each seed does.
    bool oneIn(std::uint64_t count) { return random_.below(count) == 0; }

    void toggleThing() {
        const std::size_t index = random_.below(std::size(allThings));
        // An empty handle means that the thing is not there, so it is simulated; otherwise it has
        // just left the map and its program is killed.
        if (const auto thing = things_.extract(index))
            thing.mapped().program.kill();
        else
            things_.emplace(index, simulate(phone_, allThings[index]));
    }

    // A line that a thing does not know does nothing.
    void disturbThing() {
        // With no things there is nothing to draw from.
        if (things_.empty()) return;
        const SimulatedThing& thing = std::next(things_.begin(), random_.below(things_.size()))->second;
        constexpr const char* lines[] = {"open", "close", "done", "again"};
        oneIn(3) ? moveThing(thing, phone_, oneIn(2) ? 0.3 : 5) : thing.type(lines[random_.below(std::size(lines))]);
    }

    void request() {
        const Error answer = phone_.ask([&](SFClient& client, auto done) {
            oneIn(2) ? client.setup().retriggerProximitySetup(done) : client.setup().reenableProxCardType(11, done);
        });
        // Any answer will do except this one, which ask() gives when a minute passes without a
        // reply.
        EXPECT_FALSE(answer.is(posix::domain, posix::inProgress)) << "a request was never answered";
        ++counts_["request " + std::to_string(answer.code)];
    }

    void changePhone() {
        switch (random_.below(4)) {
            case 0: return phone_.device.setFact(facts::screenOn, !oneIn(3));
            case 1: return phone_.device.setFact(facts::uiLocked, oneIn(3));
            case 2: return phone_.device.setFact(facts::bluetooth, !oneIn(4));
            default:
                // Lets go of a held assertion before another can be taken, so there is at most
                // one, and holder_ never points to a killed program during the moves.
                if (holder_) return std::exchange(holder_, nullptr)->kill();
                if (oneIn(2)) holder_ = &phone_.holdAssertion(kSFAssertionPreventProxCards);
        }
    }

    void changeWatch() {
        // Draws from 0 to 99, so the last level of 100 does not come up early.
        watch_.device.setFact(facts::batteryLevel, static_cast<std::int64_t>(random_.below(lastWatchLevel)));
        oneIn(4) ? cut(phone_.device, watch_.device) : joinAll();
    }

    void killSomething() {
        // Of the seven numbers only 0 to 4 do anything, so two draws in seven kill nothing.
        switch (random_.below(7)) {
            case 0: return phone_.conveyd.restart();
            case 1: return watch_.conveyd.restart();
            case 2: return phone_.screen.home.kill();
            case 3: ether.kill(); return world.advance(1s);  // until the things are back
            case 4:
                // A copy that is running is stopped first; a new one starts only at a later draw.
                if (copy_) return std::exchange(copy_, nullptr)->stop();
                copy_ = &startCopy((oneIn(2) ? phone_ : watch_).device);
        }
    }

    void look() {
        int ofHeadphones = 0, ofSetup = 0;
        for (const HeldCard& card : phone_.cards()) {
            ++counts_[card.mainController];
            // The picker belongs to neither agent. Of the other cards, those whose names begin
            // with "Proximity" are the headphones' and the rest are the setup's, and each group
            // may have one at a time, counting those that wait.
            if (card.mainController == RemoteActors::picker) continue;
            ++(card.mainController.starts_with("Proximity") ? ofHeadphones : ofSetup);
        }
        EXPECT_LE(ofHeadphones, 1);
        EXPECT_LE(ofSetup, 1);
        boxes_.look();

        std::set<std::string> batteries;
        for (const SFPowerSource& source : phone_.accessoryPowerSources()) {
            ++counts_["battery of " + source.accessoryCategory];
            // The insertion fails when a name and part come twice, as when an old source is left
            // beside its successor.
            EXPECT_TRUE(batteries.insert(source.name + source.partID).second) << source.description();
        }
    }

    // Only for the end of a run: the killed things stay in things_ and holder_ keeps its pointer,
    // so no move may follow.
    void calmDown() {
        if (copy_) copy_->stop();
        misfortunes_.endAll();
        for (const auto& [index, thing] : things_) thing.program.kill();
        if (holder_) holder_->kill();
        joinAll();
        boxes_.takeAllAway();
    }

    // The phone knows its watch until that goes, and the next things get their cards.
    Texts afterwards() {
        // Sets whatever the moves may have left different, so that both worlds are compared from
        // the same state. The 45 s outlast the time for which batteries of vanished things are
        // still listed.
        phone_.device.setFact(facts::uiLocked, false);
        phone_.device.setFact(facts::bluetooth, true);
        watch_.device.setFact(facts::batteryLevel, lastWatchLevel);
        world.advance(45s);
        boxes_.expectNothingLeft();
        Texts seen = accessories();
        // Looking again 10 s after the watch is cut off shows whether its battery and lock state
        // went with it.
        cut(watch_.device);
        world.advance(10s);
        std::ranges::move(accessories(), std::back_inserter(seen));

        // Clears old cards away, so that those gathered below come from the two new things alone.
        phone_.takeCards();
        phone_.turnScreenOffAndOn();
        for (const char* kind : {"home-audio", "headphones"}) {
            simulate(phone_, {kind});
            letSightingsCome();
            std::ranges::move(phone_.takeCards(), std::back_inserter(seen));
        }
        return seen;
    }

    Texts accessories() {
        // Asked inside conveyd, as the shared monitor that matters is the one in that process.
        const int lockState =
            phone_.conveyd.run([] { return SDStatusMonitor::sharedMonitor()->pairedWatchLockState(); });
        Texts all{formatText("the watch's lock: %d", lockState)};
        for (const SFPowerSource& source : phone_.accessoryPowerSources())
            all.push_back(formatText("%s %.2f", source.name, source.chargeLevel));
        return all;
    }

    Random random_;
    std::map<std::string, int>& counts_;
    AgentDevice& phone_ = agents;
    AgentDevice& watch_ = addAgents("Watch", {"watch", kim});
    std::map<std::size_t, SimulatedThing> things_;  // those of allThings that are there
    TestProgram* holder_ = nullptr;
    TestDevice* copy_ = nullptr;  // of the phone or the watch
    Misfortunes misfortunes_{world, {facts::managedTopic, facts::radioTopic, facts::screenTopic}};
    // Comes after random_ and counts_, which it is given, and after the devices, as members are
    // initialised in this order.
    RemoteActors boxes_{*this, random_, counts_};
};

TEST(AnyOrder, NoAgentHasTwoCardsAndNothingOutlivesItsDevice) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    // Stops at the first seed that fails, and the trace names it for replaying it alone.
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        AgentRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    // A few seeds cannot be expected to reach every end, so the counts are then printed but not
    // checked.
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

}  // namespace
