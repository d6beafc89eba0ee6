/*
 * Draws troubles from a random sequence of its own, seeded by the world's seed, so that the same
 * test with the same seed meets the same ones. strike() ends what is over, then picks a machine
 * and a kind of trouble; begin() starts it and files the task that undoes it in ongoing_. Such a
 * task runs only when strike(), waitForDisks() or endAll() comes by, so a trouble may outlast its
 * time. A power cut is over at once and is not filed.
 */
#include "platform/testing/Misfortunes.h"

#include <algorithm>

#include "platform/queues/ThreadShortage.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/Text.h"

namespace {

constexpr double disagreementMax = 2, hour = 3600, year = 365 * Date::secondsPerDay;

}  // namespace

struct Misfortunes::Machine {
    std::string name;
    Path folder;
    std::function<void(const Task& whileOff)> restart;
    TestDevice* device;  // if it is one
};

struct Misfortunes::Ongoing {
    std::string what;
    Instant until;
    Task end;
};

struct Misfortunes::DiskTrouble {
    const TestDevice* device;
    Instant from, until = Instant::max();
};

Misfortunes::Misfortunes(TestWorld& world, std::vector<FactTopic> conditions, std::vector<Permission> permissions)
    : world_(world),
      random_(Random(world.seed + 1).number()),
      conditions_(std::move(conditions)),
      permissions_(std::move(permissions)) {
    // What was written before this point can no longer be lost in a power cut.
    testDisk::writeAllBack();
    for (const auto& device : world.devices()) {
        // From 0 to just under 2 seconds ahead, never behind: a draw of 500 gives 2 * 500 / 1000 =
        // 1.
        device->clock.setAhead(disagreementMax * random_.below(1000) / 1000);
        *Facts(device->device).makeRoomForLock();
        machines_.push_back({device->name, device->folder,
                             [&device = *device](const Task& whileOff) { device.reboot(whileOff); }, device.get()});
    }
}

Misfortunes::~Misfortunes() = default;

void Misfortunes::alsoHit(const Path& folder, Task kill) {
    const auto restart = [kill = std::move(kill)](const Task& whileOff) {
        kill();
        whileOff();
    };
    machines_.push_back({folder.filename(), folder, restart, nullptr});
}

// What ends lets others write.
void Misfortunes::waitForDisks() {
    constexpr int triesMax = 4;
    endWhatIsOver();
    // Each round lets enough time pass for the present changes to be written back. New ones may
    // have come in meanwhile, hence up to four rounds.
    for (int tries = 0; tries < triesMax && !testDisk::isAllWrittenBack(world_.engine.now()); ++tries) {
        world_.advance(testDisk::writeBackTime);
        endWhatIsOver();
    }
    testDisk::writeAllBack();  // also for whoever writes again and again
}

void Misfortunes::endWhatIsOver() {
    for (auto each = ongoing_.begin(); each != ongoing_.end();)
        if (each->until <= world_.engine.now()) {
            each->end();
            each = ongoing_.erase(each);
        } else {
            ++each;
        }
}

void Misfortunes::strike() {
    endWhatIsOver();
    const Machine& victim = machines_[random_.below(machines_.size())];
    // Of eight draws for a device two hit the disk, one each the power, the clock and the threads,
    // and three (5 to 7) a condition. A machine that is no device draws below 3, since the cases
    // from there on use victim.device.
    switch (random_.below(victim.device ? 8 : 3)) {
        case 0:
        case 1: return hitDisk(victim);
        case 2: return cutPower(victim);
        case 3: return setClock(victim);
        case 4: return withholdThreads(victim);
        default: return changeCondition(victim);
    }
}

void Misfortunes::endAll() {
    for (const Ongoing& each : std::exchange(ongoing_, {})) each.end();
    world_.settle();
}

void Misfortunes::note(const Machine& victim, const std::string& what) {
    ++counts[what];
    log_.write({world_.engine.wallTime(), "world", "misfortune", logLevel::notice, victim.name + ": " + what});
}

// What already lasts does not begin once more.
void Misfortunes::begin(const Machine& victim, const std::string& what, const std::function<Task()>& start) {
    constexpr Duration lengths[] = {0s, 5s, 30s, 3min, 20min, 2h};
    const std::string whose = victim.name + ": " + what;
    // The name includes the machine, so two machines can have the same trouble at once. On one
    // machine it must not overlap with itself: a second wrong clock would take the first one's
    // time for the right one and restore that at its end.
    if (std::ranges::count(ongoing_, whose, &Ongoing::what)) return;
    note(victim, what);
    // Counted from before start(), so time that passes in there is part of the length. With 0s the
    // trouble ends at the next look.
    const Instant until = world_.engine.now() + lengths[random_.below(std::size(lengths))];
    ongoing_.push_back({whose, until, start()});
}

void Misfortunes::hitDisk(const Machine& victim) {
    constexpr std::int64_t someBytes = 50'000, someFailures = 5;
    enum class Begins { atOnce, soon, inPassing };
    constexpr struct {
        const char* name;
        Begins begins;
    } troubles[] = {
        {"full disk", Begins::atOnce}, {"disk that fills up", Begins::soon}, {"failing writes", Begins::inPassing}};
    const auto& chosen = troubles[random_.below(std::size(troubles))];
    // All three are a full disk with different limits. One that fills up lets some bytes through
    // first: of 20,000, a growth by 15,000 passes and leaves 5,000, and the next 15,000 fail.
    // Failing writes are refused one to five times and then succeed, even while the trouble is
    // still listed.
    begin(victim, chosen.name, [&]() -> Task {
        const auto trouble = std::make_shared<testDisk::Trouble>(
            victim.folder, testDisk::Trouble::full, chosen.begins == Begins::soon ? random_.below(someBytes) : 0,
            chosen.begins == Begins::inPassing ? 1 + random_.below(someFailures) : INT32_MAX);
        // The reference stays valid because diskTroubles_ is a list. Entries remain after the end,
        // for wasDiskTroubled() asks about the past.
        DiskTrouble& noted = diskTroubles_.emplace_back(DiskTrouble{victim.device, world_.engine.now()});
        return [this, trouble, &noted] { noted.until = world_.engine.now(); };  // the trouble ends with this function
    });
}

bool Misfortunes::wasDiskTroubled(const TestDevice& device, Instant when) const {
    constexpr Duration untilTriedAgain = 1min;
    return std::ranges::any_of(diskTroubles_, [&](const DiskTrouble& trouble) {
        // A minute is added at the end: a trouble that was over at 100 s still counts for 160 s,
        // but not for 161 s.
        return trouble.device == &device && trouble.from <= when && when - untilTriedAgain <= trouble.until;
    });
}

void Misfortunes::cutPower(const Machine& victim) {
    note(victim, "power cut");
    const Path left = victim.folder.native() + ".left";
    testDisk::PowerCut cut{world_.engine.now(), random_};
    // Copied before the restart, so that nothing written while the programs go down gets into what
    // is left. The copy then takes the folder's place while the machine is off.
    if (exists(victim.folder)) testDisk::copySynced(victim.folder, left, &cut);
    victim.restart([&] {
        remove_all(victim.folder);
        if (exists(left)) rename(left, victim.folder);
    });
}

void Misfortunes::setClock(const Machine& victim) {
    const double jumps[] = {-year, -hour, hour, year};
    begin(victim, "wrong clock", [&]() -> Task {
        DeviceClock& clock = victim.device->clock;
        const double before = clock.ahead();
        clock.setAhead(before + jumps[random_.below(std::size(jumps))]);
        return [&clock, before] { clock.setAhead(before); };
    });
}

// Ends by itself, since the world's own requests wait for it.
void Misfortunes::withholdThreads(const Machine& victim) {
    constexpr std::uint64_t secondsMax = 30;
    begin(victim, "no threads", [&]() -> Task {
        // The alarm's task owns the shortage, which thus lasts until the engine lets go of that
        // task: after 29 seconds at most, or at the cancel. If the entry in ongoing_ lasts longer,
        // it merely keeps another shortage from beginning.
        const auto end = world_.engine.callAt(world_.engine.now() + 1s * random_.below(secondsMax),
                                              [shortage = std::make_shared<ThreadShortage>(victim.device->device)] {});
        return [this, end] { world_.engine.cancel(end); };
    });
}

void Misfortunes::changeCondition(const Machine& victim) {
    const testDisk::Spared spared;  // so that each fact goes back to what it was
    std::vector<std::pair<const FactInfo*, Value>> changes;
    TestDevice& device = *victim.device;
    for (const FactTopic& topic : conditions_)
        for (const FactInfo* fact : topic.facts) {
            const Value now = Facts(device.device).value(*fact);
            // A switch offers its opposite, a fact with words each word but the present one: "a b
            // c" at b offers a and c.
            if (const auto* isOn = now.as<bool>()) changes.emplace_back(fact, !*isOn);
            for (const std::string& word : split(fact->words, ' '))
                if (!word.empty() && Value(word) != now) changes.emplace_back(fact, word);
        }
    // One draw covers both lists. With 5 changes and 2 permissions, 6 means permissions_[1].
    const std::uint64_t which = random_.below(changes.size() + permissions_.size());
    if (which < changes.size()) {
        const FactInfo& fact = *changes[which].first;
        return begin(victim, std::string(fact.name), [&]() -> Task {
            const Value before = Facts(device.device).value(fact);
            device.setFact(fact, changes[which].second);
            return [&device, &fact, before] { device.setFact(fact, before); };
        });
    }
    const Permission permission = permissions_[which - changes.size()];
    begin(victim, std::string(permission.key), [&]() -> Task {
        const auto allow = [&device, permission](Value allowed) {
            device.setManagedPreference(permission.domain, permission.key, std::move(allowed));
            device.post(profileListChangedName);
        };
        allow(false);
        // An empty value removes the managed preference again, instead of setting it to true.
        return [allow] { allow({}); };
    });
}
