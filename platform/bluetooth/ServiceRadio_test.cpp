/*
 * Checks the service radio through a listener that records what it is told as short texts and acts
 * whenever the power comes on. Two programs on two devices share one in-memory ether, whose
 * failures and losses the tests bring about. The order of the recorded texts is what most tests
 * compare.
 */
#include "platform/bluetooth/ServiceRadio.h"

#include <gtest/gtest.h>

#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestWorld.h"
#include "tests/neighbourhood/MemoryEther.h"

namespace {

using Events = std::vector<std::string>;

// Notes what a radio tells, and starts what it was asked to whenever the power comes on.
struct Listener final : ServiceRadioDelegate {
    void zplkDidUpdateState() override {
        events.emplace_back(radioStateName(radio.state()));
        if (radio.state() == RadioState::poweredOn) begin(radio);
    }
    void foundDevice(const Bytes& advertisement, int rssi) override {
        events.push_back(toHex(advertisement) + " at " + std::to_string(rssi));
    }
    void failedToStartAdvertising(const Error& error) override { note("not advertising", error); }
    void failedToStartScanning(const Error& error) override { note("not scanning", error); }
    void note(const std::string& what, const Error& error) {
        events.push_back(what + " " + std::to_string(error.code));
    }
    Events take() { return std::exchange(events, {}); }

    std::function<void(ServiceRadio&)> begin;
    Events events;
    // Declared last, so that the list and the function its calls use are there before it and go
    // after it.
    ServiceRadio radio{*this};
};

class Radios : public testing::Test {
protected:
    TestProgram& addProgram(const std::string& deviceName) {
        TestDevice& device = world.addDevice(deviceName);
        device.publishInEachProgram<Ether>(ether->entrance());
        return device.client();
    }

    Listener& addRadio(TestProgram& program, std::function<void(ServiceRadio&)> begin) {
        Listener& listener = *program.run([&] { return program.keep(std::make_unique<Listener>()).get(); });
        // Set in time although the radio exists already: its first state comes by a timer, which
        // runs when the world advances.
        listener.begin = std::move(begin);
        world.advance(1ms);
        return listener;
    }
    Listener& addScanner(TestProgram& program) { return addRadio(program, &ServiceRadio::startScanning); }
    Listener& addAdvertiser(TestProgram& program, Bytes bytes) {
        return addRadio(program, [=](ServiceRadio& radio) { radio.startAdvertising(bytes); });
    }

    TestWorld world;
    std::optional<MemoryEther> ether{world};
    TestProgram &desk = addProgram("desk"), &sofa = addProgram("sofa");
};

TEST_F(Radios, HearWhatOtherDevicesAdvertiseBeforeAndDuringTheScan) {
    Listener& early = addAdvertiser(desk, {1, 2});
    addAdvertiser(sofa, {9});
    Listener& scanner = addScanner(sofa);
    // Begins after the scan and has no bytes, hence the text " at -55" with nothing before it. The
    // sofa's own 09 must not appear.
    addAdvertiser(desk, {});
    EXPECT_EQ(scanner.take(), (Events{"PoweredOn", "0102 at -55", " at -55"}));

    sofa.run([&] { scanner.radio.stopScanning(); });
    desk.run([&] { early.radio.startAdvertising({3}); });
    world.settle();
    EXPECT_EQ(scanner.take(), Events{});
    EXPECT_EQ(ether->scannerCount(), 0u);

    desk.run([&] { early.radio.stopAdvertising(); });
    sofa.kill();
    // The first desk radio has stopped and the sofa's program is dead, so only the empty
    // advertisement of the second desk radio is left.
    EXPECT_EQ(ether->advertisements(), std::vector<Bytes>{Bytes{}});
}

TEST_F(Radios, FollowTheBluetoothSwitch) {
    Listener& advertiser = addAdvertiser(desk, {1});
    desk.device.setFact(facts::bluetooth, false);
    EXPECT_TRUE(ether->advertisements().empty());
    // Asked for while the power is off, this is refused with networkDown, the 50 in the events
    // below. When the power returns, `begin` advertises again without being asked.
    desk.run([&] { advertiser.radio.startScanning(); });
    world.settle();

    desk.device.setFact(facts::bluetooth, true);
    EXPECT_EQ(advertiser.take(), (Events{"PoweredOn", "PoweredOff", "not scanning 50", "PoweredOn"}));
    EXPECT_EQ(ether->advertisements(), std::vector<Bytes>{{1}});
}

TEST_F(Radios, TellLaterThatTheyCouldNotStart) {
    // One byte above the limit of 255.
    EXPECT_EQ(addAdvertiser(desk, Bytes(256)).take(), (Events{"PoweredOn", "not advertising 40"}));
    // Ends the first radio's program, so that the next radio starts in a fresh one and meets only
    // the failure set here.
    desk.kill();
    ether->setFailure(posixError(posix::accessDenied));
    EXPECT_EQ(addScanner(desk).take(), (Events{"PoweredOn", "not scanning 13"}));
}

TEST_F(Radios, ResetWhenTheNeighbourhoodIsLost) {
    Listener& scanner = addScanner(sofa);
    ether->kill();
    const Subscription stranger = ether->advertise({7});
    // Covers the one second of the reset and the new start after it. The stranger began
    // advertising meanwhile, and is heard by the scan that the delegate starts when the power is
    // back.
    world.advance(2s);
    EXPECT_EQ(scanner.take(), (Events{"PoweredOn", "Resetting", "PoweredOn", "07 at -55"}));
}

TEST_F(Radios, AreOnTheAirAgainHoweverLongTheNeighbourhoodWasAway) {
    Listener& scanner = addScanner(sofa);
    addAdvertiser(desk, {1});
    // Set before the kill, so that no try to connect succeeds in the minute that follows.
    ether->setFailure(posixError(posix::connectionRefused));
    ether->kill();
    world.advance(1min);
    EXPECT_TRUE(ether->advertisements().empty());
    // Drops the reset and the failed tries, whose number does not matter here.
    scanner.take();

    ether->setFailure({});
    world.advance(1min);
    // No state is told any more: the radio has been powered on since its reset, and the standing
    // scan order goes out by itself once a connection succeeds.
    EXPECT_EQ(scanner.take(), Events{"01 at -55"});
}

}  // namespace
