// Cem writes to Ann over months, while a seed buys her devices, and lets her switch them off, lose and forget them. The
// neighbourhood's machine loses its power now and then.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "platform/settings/AccountFacts.h"
#include "platform/testing/Seeds.h"
#include "platform/testing/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using enum TestCorrespondent::Event::Kind;

constexpr std::uint64_t usualSeedCount = 10;
constexpr int eventCount = 60;
constexpr std::size_t devicesMax = 8;

// One seed's story: Ann's devices come and go while Cem sends numbered texts, and judge() compares
// what he was told with what her devices heard. The seed drives both the neighbourhood and the
// dice, so a failing run can be played again.
class LostDevicesRun : TestNeighbourhood {
public:
    explicit LostDevicesRun(std::uint64_t seed) : TestNeighbourhood(seed), dice_(seed) { testDisk::writeAllBack(); }

    void play() {
        // letSomethingHappen() picks among the devices, so there must be one before the first
        // event.
        buy();
        for (int event = 0; event < eventCount; ++event) {
            letSomethingHappen();
            // One time in three the next event follows at once; otherwise 0 to 5759 minutes pass,
            // just under four days.
            if (dice_.below(3) > 0) world.advance(1min * dice_.below(60 * 24 * 4));
        }
        world.advance(1min);
        // Messages may still wait for a device, so one must be hers, and those of hers that are
        // off must run again before the judging.
        if (std::ranges::none_of(devices_, &Owned::isAnns)) buy();
        for (Owned& owned : devices_)
            if (owned.isAnns && owned.isOff) owned.device.reboot();
        world.advance(1min);
        judge();
    }

private:
    struct Owned {
        explicit Owned(TestDevice& device) : device(device) {}

        TestDevice& device;
        TestCorrespondent ann{device};
        Instant bought{};
        bool isAnns = true, isOff = false;
    };

    // The time is noted once the account is set and the world has settled; judge() calls a message
    // old if anybody heard it before then.
    void buy() {
        TestDevice& device = addDevice("Ann's " + std::to_string(devices_.size() + 1));
        Owned& owned = devices_.emplace_back(device);
        device.setFact(facts::accountName, "ann@example.com");
        world.settle();
        owned.bought = world.engine.now();
    }

    void letSomethingHappen() {
        Owned& owned = devices_[dice_.below(devices_.size())];
        // Seven of the twelve numbers change something, the other five send.
        switch (dice_.below(12)) {
            case 0:
                if (devices_.size() < devicesMax) buy();
                break;
            case 1:
            case 2:
            case 3:
                if (!owned.isAnns) break;
                world.advance(1s);  // so that what comes is heard
                owned.isOff = !owned.isOff;
                owned.isOff ? owned.device.stop() : owned.device.reboot();
                break;
            case 4:
                world.advance(1s);
                // A lost device may be drawn again and forgotten only then, if etherd's layout
                // still has it.
                if (owned.isAnns) owned.device.stop();
                owned.isAnns = false;
                if (dice_.below(2) == 0 && layout().find(idOf(owned.device))) forget(owned.device);
                break;
            case 5: ether.kill(); break;
            case 6: cutPower(); break;
            default: send();
        }
    }

    void send() {
        // The text is the index in sent_, by which judge() finds the identifier again.
        const std::string text = std::to_string(sent_.size());
        const Result<std::string> identifier = cem_.send(text, {"ann@example.com"}, {}, cem_.openTopic);
        ASSERT_TRUE(identifier);
        sent_.push_back(*identifier);
        if (dice_.below(2) == 0) world.settle();
    }

    void cutPower() {
        const Path left = ether.stateFolder.native() + ".left";
        testDisk::PowerCut cut{world.engine.now(), dice_};
        // Copied before the kill, so that nothing etherd does to the folder on its way down is in
        // what the power cut leaves. The old folder has to go before the rename, which cannot
        // replace one with files in it.
        testDisk::copySynced(ether.stateFolder, left, &cut);
        ether.kill();
        remove_all(ether.stateFolder);
        rename(left, ether.stateFolder);
    }

    void judge() {
        std::set<std::string> acknowledged;
        for (const auto& event : cem_.events())
            if (event.kind == report && event.text == "sent") acknowledged.insert(event.identifier);
        std::map<std::string, Instant> firstHeard;
        for (Owned& owned : devices_)
            for (const auto& event : owned.ann.events())
                if (event.kind == message) {
                    // Devices are walked one after the other, not by time: with 10:00 from the
                    // first and 9:00 from the second, before is 10:00 and 9:00 is kept. For a text
                    // not yet in the map, it is this event's own time.
                    const Instant before = firstHeard.try_emplace(event.text, event.time).first->second;
                    firstHeard[event.text] = std::min(before, event.time);
                }
        // Only a message reported as sent must have been heard, and a device since lost counts
        // too.
        for (std::size_t number = 0; number < sent_.size(); ++number)
            EXPECT_TRUE(!acknowledged.contains(sent_[number]) || firstHeard.contains(std::to_string(number)))
                << number << " was sent, and no device of hers has had it";
        for (Owned& owned : devices_) {
            // Numbers must rise: after 3, a 5 is fine, another 3 was heard twice and a 2 comes too
            // late. Starting at -1 lets 0 through.
            int last = -1;
            for (const auto& event : owned.ann.events()) {
                if (event.kind != message) continue;
                EXPECT_GT(std::stoi(event.text), last) << owned.device.name << " hears it twice, or too late";
                EXPECT_GE(firstHeard[event.text], owned.bought)
                    << owned.device.name << " gets an old one, " << event.text;
                last = std::stoi(event.text);
            }
        }
    }

    Random dice_;
    TestCorrespondent cem_{addDevice("Cem", {.account = "cem@example.com"})};
    std::deque<Owned> devices_;
    std::vector<std::string> sent_;  // identifiers
};

TEST(LostDevices, WhatWasSentIsOnADeviceAndOnNoneThatCameAfterwards) {
    const Seeds seeds(usualSeedCount);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        LostDevicesRun(seed).play();
        if (testing::Test::HasFailure()) break;
    }
}

}  // namespace
