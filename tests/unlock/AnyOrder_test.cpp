// A phone and its watch run their real code while a seed restarts their daemons, cuts their link, holds their messages
// back, locks them, and turns unlocking on and off.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/values/Text.h"
#include "tests/unlock/TestUnlocking.h"

extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

using Counts = std::map<std::string, int>;
using Texts = std::vector<std::string>;

class UnlockRun : TestUnlocking {
public:
    UnlockRun(std::uint64_t seed, Counts& counts) : TestUnlocking(seed), dice_(seed), counts_(counts) {
        misfortunes_.alsoHit(ether.stateFolder, [this] { ether.kill(); });
    }

    void play() {
        if (chance(4)) phone_.lock();
        ASSERT_FALSE(pair(phone_.device, watch_.device));
        unlockPhone();
        if (!chance(4)) ask(watch_.enable());
        for (int event = 0; event < 40; ++event) {
            happen();
            if (chance(3)) world.advance(std::chrono::seconds(dice_.below(chance(2) ? 50 : 5)));
            checkOpening();
        }
        rest();
        for (const UnlockAnswerRef& answer : answers_) {
            EXPECT_EQ(answer->count, 1);
            ++counts_[answer->error ? answer->error.domain + " " + std::to_string(answer->error.code) : "granted"];
        }
        // One that could not be removed while the disk was full is of no use any more, and stays.
        unusableRecords_ = watch_.escrowRecords() - watch_.saysOn();
        EXPECT_LE(unusableRecords_, watch_.device.log->count("Failed to disable record"));
        // So does the phone's, until unlocking is turned on again.
        const int unusableSecrets = phone_.escrowSecrets() - phone_.saysOn();
        EXPECT_LE(unusableSecrets, phone_.device.log->count("Failed to delete escrow record"));
        const bool isOn = phone_.saysOn() && watch_.saysOn();
        ++counts_[isOn ? "ends on" : "ends off"];
        const std::string on = "open open open, on: 1 1 1, secrets: 1, records: 1",
                          off = "shut shut shut, on: 0 0 0, secrets: 0, records: 0";
        const std::string offAtFirst =
            formatText("shut shut shut, on: 0 0 0, secrets: %d, records: 0", unusableSecrets);
        EXPECT_EQ(afterwards(), (Texts{isOn ? on : offAtFirst, on, off, "sessions: 0 0"}));
    }

private:
    bool chance(int oneIn) { return dice_.below(oneIn) == 0; }
    UnlockingDevice& either() { return chance(2) ? phone_ : watch_; }
    void ask(UnlockAnswerRef answer) { answers_.push_back(std::move(answer)); }

    void happen() {
        const std::pair<int, Task> events[] = {
            {5, [&] { lockWatch(), phone_.lock(), unlockPhone(); }},
            {1, [&] { phone_.lock(); }},
            {2, [&] { unlockPhone(); }},
            {1, [&] { lockWatch(); }},
            {1, [&] { watch_.unlock(), watchWasLocked_ = false; }},
            {5, [&] { ask(watch_.enable()); }},
            {1, [&] { ask(watch_.enable("wrong")); }},
            {1, [&] { ask(either().disable()); }},
            {2, [&] { ask(chance(2) ? phone_.stash() : phone_.askState()); }},
            {2, [&] { either().daemon.restart(); }},
            {1, [&] { either().daemon.kill(); }},
            {1, [&] { courierOf(either().device).kill(); }},
            {2, [&] { cut(phone_.device, watch_.device); }},
            {4, [&] { joinAll(); }},
            {3, [&] { either().stopHearing(); }},
            {4, [&] { either().hearAgain(); }},
            {2, [&] { passOneTurn(); }},
            {1, [&] { watch_.device.setFact(facts::wrist, chance(3) ? "off" : "on"); }},
            {4, [&] { strike(); }},
        };
        int total = 0;
        for (const auto& event : events) total += event.first;
        int drawn = dice_.below(total);
        for (const auto& [weight, event] : events)
            if ((drawn -= weight) < 0) return event();
    }

    // A power cut also ends whoever waits for an answer.
    void strike() {
        const int powerCuts = misfortunes_.counts["power cut"];
        misfortunes_.strike();
        if (misfortunes_.counts["power cut"] > powerCuts)
            std::erase_if(answers_, [](const UnlockAnswerRef& answer) { return answer->count == 0; });
    }

    // Leaves an exchange in its middle.
    void passOneTurn() {
        const bool phoneHears = chance(2);
        (phoneHears ? watch_ : phone_).stopHearing();
        (phoneHears ? phone_ : watch_).hearAgain();
    }

    void lockWatch() {
        watch_.lock();
        watchWasLocked_ = true;
    }

    void unlockPhone() {
        if (phone_.isLocked()) ++unusedUnlocks_;
        phone_.unlock();
        checkOpening();
    }

    // Each unlock of the phone opens the watch at most once.
    void checkOpening() {
        if (!watchWasLocked_ || watch_.isLocked()) return;
        watchWasLocked_ = false;
        ++counts_["opened"];
        EXPECT_GE(--unusedUnlocks_, 0) << "the watch has opened by itself";
    }

    void rest() {
        misfortunes_.endAll();
        watch_.device.setFact(facts::wrist, "on");
        joinAll();
        phone_.hearAgain();
        watch_.hearAgain();
        world.advance(3min);
        checkOpening();
        // After a restart each device needs its passcode once.
        for (UnlockingDevice* device : {&phone_, &watch_})
            if (!Facts(device->device.device).wasUnlockedSinceBoot()) device->unlock();
        watchWasLocked_ = watch_.isLocked();
        world.advance(1min);

        unusedUnlocks_ = 0;
        lockWatch();
        world.advance(3min);
        checkOpening();
    }

    // How things are, once unlocking was turned on, and once it was turned off.
    Texts afterwards() {
        Texts seen{unlocks()};
        watch_.enable();
        seen.push_back(unlocks());
        phone_.disable();
        seen.push_back(unlocks());
        seen.push_back(formatText("sessions: %d %d", phone_.openKeyStoreSessions(), watch_.openKeyStoreSessions()));
        return seen;
    }

    // What three unlocks of the phone do to the watch, and what each side then says and stores.
    std::string unlocks() {
        Texts ends;
        for (int cycle = 0; cycle < 3; ++cycle) {
            lockWatch();
            phone_.lock();
            unlockPhone();
            ends.push_back(watch_.isLocked() ? "shut" : "open");
        }
        // Until the phone asks, it may miss that the watch has given up.
        const bool flags[] = {phone_.askState()->flag, phone_.saysOn(), watch_.saysOn()};
        return formatText("%s, on: %d %d %d, secrets: %d, records: %d", join(ends, " "), flags[0], flags[1], flags[2],
                          phone_.escrowSecrets(), watch_.escrowRecords() - unusableRecords_);
    }

    Random dice_;
    Counts& counts_;
    UnlockingDevice &phone_ = add("Phone", {"phone"}), &watch_ = add("Watch", {"watch"});
    std::vector<UnlockAnswerRef> answers_;
    bool watchWasLocked_ = false;
    int unusedUnlocks_ = 0, unusableRecords_ = 0;
    Misfortunes misfortunes_{world, {facts::radioTopic, facts::wearerTopic}};
};

constexpr std::uint64_t usualSeedCount = 12;
constexpr const char* commonEnds[] = {
    "opened", "ends on", "ends off", "granted", "SFUnlockErrorDomian 101", "SFUnlockErrorDomian 107", "Kondu 1"};

TEST(PairedUnlockInAnyOrder, WorksWheneverBothSayOnAndOpensOnlyForThePhonesUnlock) {
    const Seeds seeds(usualSeedCount);
    Counts counts;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        UnlockRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

}  // namespace
