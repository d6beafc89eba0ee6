/*
 * Checks what a scanner hears as distance, filters, switches and connections change. The fixture
 * puts an advertising program on one device and a scanner on another, and collects the sightings
 * in one list. The tests act, let the world's time run, and then compare what the list has gained.
 */
#include "platform/bluetooth/Scanner.h"

#include <gtest/gtest.h>

#include "platform/bluetooth/Advertiser.h"
#include "platform/ether/ProgramLine.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace bluetooth {
namespace {

using Heard = std::vector<std::string>;

// The scanner is kept by the hearer's program and runs on its main queue, so starts go through
// `hearer.run`. It hears Kind::nearbyInfo only.
struct Air : testing::Test, TestNeighbourhood {
    Advertiser& advertise(TestProgram& program, Bytes data, Duration interval = 1s, Kind kind = Kind::nearbyInfo) {
        auto& advertiser = *program.keep(std::make_unique<Advertiser>(program.program().mainQueue, kind));
        program.run([&] { *advertiser.start(data, interval); });
        world.settle();
        return advertiser;
    }
    void scan(ScanFilter filter = {}) {
        hearer.run([&] { scanner.start(filter); });
        world.settle();
    }
    Heard take() {
        Heard all;
        // Empties the list as it reads it, so each call tells only what came since the one before.
        for (const Sighting& each : std::exchange(sightings, {}))
            all.push_back(toHex(each.data) + " at " + std::to_string(each.rssi));
        return all;
    }

    std::vector<Sighting> sightings;
    TestDevice &desk = addDevice("Desk"), &phone = addDevice("Phone");
    TestProgram &hearer = desk.client(), &sender = phone.client();
    Scanner& scanner = *hearer.keep(std::make_unique<Scanner>(
        hearer.program().mainQueue, Kind::nearbyInfo, [this](const Sighting& each) { sightings.push_back(each); }));
};

TEST_F(Air, WithoutDuplicatesBytesAreHeardOnceAfterEachStartChangeAndComingIntoReach) {
    Advertiser& advertiser = advertise(sender, {1});
    // Neither another kind nor an advertisement of the scanner's own device may add to the one
    // sighting expected below.
    advertise(sender, {2}, 1s, Kind::action);
    advertise(desk.client(), {3});
    scan();
    ASSERT_EQ(sightings.size(), 1u);
    EXPECT_EQ(sightings[0].sender, bluetoothIDOf(phone));
    EXPECT_EQ(take(), Heard{"01 at -55"});

    const auto say = [&](Bytes data) { sender.run([&] { *advertiser.start(data); }); };
    // Each step goes on from the state the last one left. Coming nearer alone tells nothing, so
    // the stronger signal shows only at the new start, as -45. Bytes 05 are first said at 30.5,
    // out of reach, and are heard on the return to 30. Cutting only the link service leaves the
    // air alone, while a full cut counts as going out of reach and back.
    const struct {
        const char* name;
        Task act;
        Heard heard;
    } steps[] = {
        {"the same bytes", [&] { say({1}); }, {}},
        {"new bytes", [&] { say({4}); }, {"04 at -55"}},
        {"nearer", [&] { setDistance(desk, phone, 0.3); }, {}},
        {"a new start", [&] { scan(); }, {"04 at -45"}},
        {"too far", [&] { setDistance(desk, phone, 30.5), say({5}); }, {}},
        {"back", [&] { setDistance(desk, phone, 30); }, {"05 at -85"}},
        {"a cut of links", [&] { cut(desk, phone, ether::ServiceID::link), joinAll(); }, {}},
        {"a cut", [&] { cut(desk, phone), joinAll(); }, {"05 at -85"}},
        {"Bluetooth off", [&] { phone.setFact(facts::bluetooth, false), say({6}); }, {}},
        {"and on", [&] { phone.setFact(facts::bluetooth, true); }, {"06 at -85"}},
        {"a new neighbourhood", [&] { ether.kill(); }, {"06 at -85"}},
        {"stopped", [&] { sender.run([&] { advertiser.stop(); }), world.settle(), scan(); }, {}},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        step.act();
        // Long enough to find the neighbourhood again after a loss, and for an unwanted second
        // sighting to show.
        world.advance(5s);
        EXPECT_EQ(take(), step.heard);
    }
}

TEST_F(Air, WithDuplicatesEachRepeatIsHeardAtAnIntervalWithinBounds) {
    scan({.duplicates = true});
    // The count is one sighting at once plus the repeats within 3050 ms. 300 ms gives 1 + 10. 1 ms
    // gives 1 + 30, as at 100 ms, and 1 h gives 1 + 3, as at one second, so both are brought
    // within bounds. The last repeat falls at 3000 ms in each case, which leaves 50 ms to spare.
    const std::pair<Duration, std::size_t> cases[] = {{300ms, 11}, {1ms, 31}, {1h, 4}};
    for (const auto& [interval, count] : cases) {
        Advertiser& advertiser = advertise(sender, {1}, interval);
        world.advance(3050ms);
        sender.run([&] { advertiser.stop(); });
        // A repeat sent after the stop would show up in the count.
        world.advance(2s);
        EXPECT_EQ(take().size(), count);
    }
}

TEST_F(Air, AnAdvertisementRepeatsOnlyWhileAScanWouldHearThat) {
    advertise(sender, {1});
    // A repeat is worth sending only to a scan that wants duplicates, lets this sender through, is
    // within reach and is still alive; the steps take these conditions away and give them back in
    // turn.
    const std::pair<Task, std::size_t> steps[] = {
        {[&] { scan(); }, 0},
        {[&] { scan({.duplicates = true}); }, 1},
        {[&] { scan({.senders = {{bluetoothIDOf(desk)}}, .duplicates = true}); }, 0},
        {[&] { scan({.duplicates = true}), setDistance(desk, phone, 40); }, 0},
        {[&] { setDistance(desk, phone, 4); }, 1},
        {[&] { hearer.kill(); }, 0},
    };
    for (const auto& step : steps) {
        step.first();
        EXPECT_EQ(ether.repeatingCount(), step.second) << &step - steps;
    }
}

TEST_F(Air, FiltersGoBySenderAndBytesAndHoldAtOnce) {
    advertise(sender, {0x18, 0x34});
    // This filter does not match the advertisement, so nothing is heard before the cases begin.
    scan({.data = {0}});
    // Without a mask the bytes must be an exact beginning, so 0x08 fails against 0x18, and so does
    // a filter longer than the advertisement. With one, only its ones count: 0x18 & 0x08 is 0x08
    // and matches, and a third byte masked with 0 asks nothing. 0x34 & 0x04 is 0x04, not the 0
    // asked for.
    const struct {
        ScanFilter filter;
        bool heard;
    } cases[] = {
        {{.senders = std::vector<Uuid>()}, false},
        {{.senders = {{bluetoothIDOf(desk)}}}, false},
        {{.senders = {{bluetoothIDOf(desk), bluetoothIDOf(phone)}}}, true},
        {{.data = {0x18}}, true},
        {{.data = {0x08}}, false},
        {{.data = {0x18, 0x34, 0}}, false},
        {{.data = {0x08, 0, 0}, .mask = {0x08, 0, 0}}, true},
        {{.data = {0x08, 0}, .mask = {0x08, 0x04}}, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        // What the first start hears is under way, and comes too late.
        hearer.run([&] { scanner.start({}), scanner.start(each.filter); });
        world.settle();
        // The bool compares as 1 or 0, so a second sighting, left over from the first start, would
        // fail the case too.
        EXPECT_EQ(take().size(), each.heard);
    }
}

TEST_F(Air, AThingWithoutALauncherIsHeardUnderItsOwnIdentifier) {
    const Uuid identifier{{7}};
    TestProgram& thing = world.addDevice("host").client();
    // This program gets the ether and its identity published by hand; the identifier in its line
    // is the sender that the scanner must see.
    thing.run([&] {
        Program::current().publish<Ether>(ether.entrance());
        Program::current().publish<ether::ProgramLine>(
            ether::thingLine({.id = "Buds", .bluetoothID = identifier.text()}));
    });
    Advertiser& advertiser = advertise(thing, Bytes(advertisementSizeMax));
    EXPECT_FALSE(thing.run([&] { return advertiser.start(Bytes(advertisementSizeMax + 1)); }));
    scan();
    ASSERT_EQ(sightings.size(), 1u);
    EXPECT_EQ(sightings[0].sender, identifier);
    EXPECT_EQ(sightings[0].data.size(), advertisementSizeMax);
}

}  // namespace
}  // namespace bluetooth
