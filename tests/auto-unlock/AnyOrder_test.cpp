// Attempts with two enabled watches, while a seed decides what is delayed, lost, moved, taken off, disabled and
// restarted, and when. SEEDS=4711 plays that seed alone; TEST_LOG=1 shows the devices' logs.

#include <gtest/gtest.h>

#include "platform/sensors/WearerFacts.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/values/Text.h"
#include "tests/auto-unlock/UnlockHome.h"

extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

using Texts = std::vector<std::string>;

constexpr std::uint64_t usualSeedCount = 2;
constexpr std::size_t attemptsForEachSeed = 20, attemptsAfterwards = 3;
constexpr std::int64_t deskLost = -1;  // in the middle of an attempt, whose end nobody hears
constexpr std::int64_t commonEnds[] = {0, 130, 131, 138};

class SeededAttempts : public UnlockHome {
public:
    explicit SeededAttempts(std::uint64_t seed) : UnlockHome(seed), random_(seed) {
        misfortunes_.alsoHit(ether.stateFolder, [this] { ether.kill(); });
    }

    void play(std::map<std::int64_t, int>& ends) {
        for (std::size_t round = 0; round < attemptsForEachSeed && !testing::Test::HasFailure(); ++round) {
            SCOPED_TRACE("attempt " + std::to_string(round));
            if (round == 0 || oneIn(3)) putInOrder();
            for (auto count = random_.below(5); count > 0; --count) happen();
            ++ends[playAttempt()];
        }
        EXPECT_EQ(afterwards(),
                  (Texts{"Watch 0, open", "Second 0, open", " 131, shut", "Watch is on", "Second is on"}));
        EXPECT_LE(heard->attempts.size(), attemptsForEachSeed + attemptsAfterwards) << "one has ended twice";
    }

private:
    struct Key {
        TestDevice& device;
        bool enabled = false, worn = true;
        double metres = 1;
        bool hasFit = false;  // at some moment of this attempt
    };

    // What is still held; how each watch opens the computer alone, and neither does from afar; and which are on.
    Texts afterwards() {
        constexpr double near = 1, far = 60;
        misfortunes_.endAll();
        Texts seen = leftovers();
        putInOrder();
        hearDeskIfItHasRestarted();
        for (const auto& [first, second] : {std::pair(near, far), {far, near}, {far, far}}) {
            place(keys_[0], first);
            place(keys_[1], second);
            lock(desk);
            const End end = attempt();
            world.advance(8s);
            seen.push_back(
                formatText("%s %d, %s", end.device.name, end.error.code, isUnlocked(desk) ? "open" : "shut"));
        }
        for (const Key& key : keys_)
            if (saysOn(key.device) && holdsSecrets(key.device)) seen.push_back(key.device.name + " is on");
        std::ranges::move(leftovers(), std::back_inserter(seen));
        return seen;
    }

    bool oneIn(std::uint64_t count) { return random_.below(count) == 0; }

    void putInOrder() {
        misfortunes_.endAll();
        joinAll();
        world.advance(15s);
        hearDeskIfItHasRestarted();
        desk.setFact(facts::lidClosed, false);
        lock(desk);
        unlock(desk);
        for (Key& key : keys_) {
            wear(key, true);
            place(key, 1);
            unlock(key.device);
            key.enabled = true;
            if (!saysOn(key.device)) {
                ASSERT_EQ(enable(key.device).error, Error());
            }
        }
    }

    void wear(Key& key, bool worn) { key.device.setFact(facts::wrist, (key.worn = worn) ? "on" : "off"); }
    void place(Key& key, double metres) { setDistance(desk, key.device, key.metres = metres); }

    void noteWhoFits() {
        for (Key& key : keys_) key.hasFit |= key.enabled && key.worn && isUnlocked(key.device) && key.metres < 3;
    }

    // Most things befall both watches, or the other one would simply take over.
    void happen() {
        using enum ether::ServiceID;
        const std::uint64_t what = random_.below(16), choice = random_.below(3), spared = random_.below(6);
        if (what == 0) return joinAll();
        if (what == 1) return desk.setFact(facts::lidClosed, choice != 0);
        if (what == 2) return stall(keys_[choice % 2].device);
        if (what > 12) return strike();
        for (Key& key : keys_) {
            if (&key - keys_ == static_cast<int>(spared)) continue;
            switch (what) {
                case 3: wear(key, choice == 0); break;
                case 4: choice == 0 ? unlock(key.device) : lock(key.device); break;
                case 5: place(key, std::array{2.9, 3.0, 60.0}[choice]); break;
                case 6: place(key, 8); break;
                case 7: cut(desk, key.device); break;
                case 8:
                case 9: cut(desk, key.device, ranging); break;
                case 10: cut(desk, key.device, choice == 0 ? air : link); break;
                case 11: restartConveyd(key.device); break;
                default:
                    if (choice == 0) key.enabled = !disable(key.device);
            }
            noteWhoFits();
        }
    }

    // Its session manager does nothing for a while.
    void stall(const TestDevice& device) {
        withParts(device, [delay = 1ms * random_.below(7000)](Parts& parts) {
            const std::shared_ptr<Queue> queue = parts.context->queue;
            queue->suspend();
            queue->program.mainQueue->after(delay, [queue] { queue->resume(); });
        });
    }

    // A power cut can take the neighbourhood back to older distances.
    void strike() {
        const int powerCuts = misfortunes_.counts["power cut"];
        misfortunes_.strike();
        if (misfortunes_.counts["power cut"] == powerCuts) return;
        for (Key& key : keys_) place(key, key.metres);
    }

    void hearDeskIfItHasRestarted() {
        const int life = conveydOf(desk).starts();
        if (std::exchange(deskLife_, life) != life) hearDeskAgain();
    }

    std::int64_t playAttempt(bool disturbed = true) {
        hearDeskIfItHasRestarted();
        lock(desk);
        for (Key& key : keys_) key.hasFit = false;
        noteWhoFits();
        // Nothing settles here, so the first event falls among the attempt's own steps.
        withManager(desk, [](auto& manager) { manager.attemptAutoUnlock({}); });
        for (auto count = disturbed ? random_.below(4) : 0; count > 0; --count) {
            happen();
            world.advance(1ms * random_.below(3000));
        }
        if (conveydOf(desk).starts() != deskLife_) return deskLost;
        const End end = endOfAttempt();
        world.advance(oneIn(2) && disturbed ? 0s : 8s);

        if (!end.error) {
            EXPECT_TRUE(isUnlocked(desk));
            EXPECT_LT(end.results.get("Distance", 99.0), 3);
            EXPECT_TRUE(keys_[end.device.uniqueID != idOf(watch)].hasFit);
        } else if (isUnlocked(desk)) {
            EXPECT_EQ(end.error.code, autoUnlockCode::confirmationFailed);
            EXPECT_TRUE(keys_[0].hasFit || keys_[1].hasFit);
        }
        return end.error.code;
    }

    Random random_;
    int deskLife_ = 0;
    Key keys_[2] = {{watch}, {addPairedWatch("Second", add("Second Phone", "phone"))}};
    Misfortunes misfortunes_{world,
                             {facts::radioTopic, facts::wearerTopic, facts::computerTopic},
                             {{kAutoUnlockRestrictionsDomain, "allowAutoUnlock"}}};
};

TEST(AnyOrder, EachAttemptEndsOnceAndOpensOnlyForAWornWatchNearby) {
    const Seeds seeds(usualSeedCount);
    std::map<std::int64_t, int> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        SeededAttempts(seed).play(ends);
    }
    for (const auto& [code, count] : ends) std::printf("%6d times %ld\n", count, code);
    if (!seeds.enoughForAllEnds) return;
    for (const std::int64_t code : commonEnds) EXPECT_GT(ends[code], 0) << "no attempt ends with " << code;
}

}  // namespace
