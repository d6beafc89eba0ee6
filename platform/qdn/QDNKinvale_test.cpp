/*
 * Runs advertising and scanning between two simulated devices, a desk and a phone, and checks the
 * exact order of the callbacks that result. Presence turns each callback that it overrides into a
 * short text ending in a number: a state, a type or an error code. A test makes its calls inside a
 * program, lets the world settle or advance, and then takes the texts. Taking empties the list, so
 * an expectation covers only what has come since the last one.
 */
#include "platform/qdn/QDNKinvale.h"

#include <gtest/gtest.h>

#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Events = std::vector<std::string>;

struct Presence final : QDNKinvaleDelegate {
    using Type = QDNKinvaleType;

    void kinvaleDidUpdateState(QDNKinvale& object) override { note("state", object.state()); }
    void didStartAdvertisingOfType(QDNKinvale&, Type type) override { note("advertising", type); }
    void didStopAdvertisingOfType(QDNKinvale&, Type type) override { note("not advertising", type); }
    void didFailToStartAdvertisingOfType(QDNKinvale&, Type, const Error& error) override {
        note("cannot advertise", error.code);
    }
    void didStartScanningForType(QDNKinvale&, Type type) override { note("scanning", type); }
    void didStopScanningForType(QDNKinvale&, Type type) override { note("not scanning", type); }
    void didFailToStartScanningForType(QDNKinvale&, Type, const Error& error) override {
        note("cannot scan", error.code);
    }
    // The data come first, in hexadecimal: the byte 1 advertised for type 0 is noted as "01 of 0".
    void didDiscoverType(QDNKinvale&, Type type, const Bytes& data, const Uuid& from) override {
        note(toHex(data) + " of", type);
        peer = from;
    }
    void note(const std::string& what, std::int64_t number) { events.push_back(what + " " + std::to_string(number)); }
    Events take() { return std::exchange(events, {}); }

    Events events;
    Uuid peer;
    // Declared last, so that the list and the peer exist before this object can call back, and are
    // destroyed after it.
    QDNKinvale kinvale{*this, Program::current().mainQueue};
};

struct Kinvale : testing::Test, TestNeighbourhood {
    // The Presence has to be built inside the program, since its constructor takes the main queue
    // of the current one. The first state is consumed here, so each test begins with an empty
    // list.
    Presence& add(TestProgram& program) {
        Presence& presence = *program.run([&] { return program.keep(std::make_unique<Presence>()).get(); });
        world.settle();
        EXPECT_EQ(presence.take(), Events{"state 3"});
        return presence;
    }
    void run(TestProgram& program, const Task& task) {
        program.run(task);
        world.settle();
    }

    TestDevice &desk = addDevice("Desk"), &phone = addDevice("Phone");
    TestProgram &onDesk = desk.client(), &onPhone = phone.client();
};

TEST_F(Kinvale, ObjectsScanIndependentlyForTheirTypeAndPeers) {
    Presence &source = add(onPhone), &once = add(onDesk), &always = add(onDesk);
    const std::vector peers{bluetoothIDOf(phone)};
    run(onPhone, [&] {
        source.kinvale.startAdvertisingOfType(QDNKinvaleTypeActivity, {9});
        // A second start for the same type takes the place of the first: the scanners below see 01
        // and not 09.
        source.kinvale.startAdvertisingOfType(QDNKinvaleTypeActivity, {1});
        source.kinvale.startAdvertisingOfType(QDNKinvaleTypeTetheringTargetPresence, {2});
    });
    run(onDesk, [&] {
        once.kinvale.startScanningForType(QDNKinvaleTypeActivity, {.peers = peers});
        // This scan names no peers. It starts, but reports nothing although the phone advertises
        // the type; the later one that names the phone does find it.
        once.kinvale.startScanningForType(QDNKinvaleTypeTetheringTargetPresence, {});
        always.kinvale.startScanningForType(QDNKinvaleTypeActivity, {.peers = peers, .duplicates = true});
    });
    world.advance(2500ms);
    EXPECT_EQ(once.take(), (Events{"scanning 0", "scanning 1", "01 of 0"}));
    EXPECT_EQ(always.take(), (Events{"scanning 0", "01 of 0", "01 of 0", "01 of 0"}));
    EXPECT_EQ(once.peer, peers[0]);

    run(onDesk, [&] {
        always.kinvale.stopScanningForType(QDNKinvaleTypeActivity);
        // Starting again for a type that already scans forgets what was reported, so "01 of 0"
        // comes once more.
        once.kinvale.startScanningForType(QDNKinvaleTypeActivity, {.peers = peers});
        // The mask picks the bits that count: the advertised 2 and the wanted 3 differ in the
        // lowest bit, but both give 2 under the mask 2.
        once.kinvale.startScanningForType(QDNKinvaleTypeTetheringTargetPresence,
                                          {.data = {3}, .mask = {2}, .peers = peers});
    });
    world.advance(5s);
    EXPECT_EQ(once.take(), (Events{"scanning 0", "scanning 1", "01 of 0", "02 of 1"}));
    EXPECT_EQ(always.take(), Events{"not scanning 0"});
}

TEST_F(Kinvale, EachCallIsAnsweredLaterAndPowerOffEndsAll) {
    Presence& presence = add(onPhone);
    QDNKinvale& kinvale = presence.kinvale;
    run(onPhone, [&] {
        kinvale.startAdvertisingOfType(QDNKinvaleTypeActivity, Bytes(256));
        kinvale.startScanningForType(QDNKinvaleTypeInvalid, {});
        // The start before it fails, yet this stop still gets its own answer.
        kinvale.stopAdvertisingOfType(QDNKinvaleTypeActivity);
        kinvale.startAdvertisingOfType(QDNKinvaleTypeTetheringSourcePresence, {1});
        kinvale.startScanningForType(QDNKinvaleTypeActivity, {});
        // Still inside the task that made the calls: no answer may come before it returns.
        EXPECT_EQ(presence.events, Events{});
    });
    EXPECT_EQ(presence.take(),
              (Events{"cannot advertise 40", "cannot scan 22", "not advertising 0", "advertising 2", "scanning 0"}));

    phone.setFact(facts::bluetooth, false);
    run(onPhone, [&] { kinvale.startAdvertisingOfType(QDNKinvaleTypeActivity, {1}); });
    phone.setFact(facts::bluetooth, true);
    EXPECT_EQ(presence.take(),
              (Events{"not scanning 0", "not advertising 2", "state 2", "cannot advertise 50", "state 3"}));
    // Switching Bluetooth on again brings only the new state. What ran before has to be started
    // anew by the program.
    EXPECT_TRUE(ether.advertisements().empty());
    EXPECT_EQ(ether.scannerCount(), 0u);
}

}  // namespace
