/*
 * Gives tests short ways to put conveyd on a simulated device, to advertise from a bare thing and
 * to look into a daemon's agent. Work runs inside the program concerned, and most helpers then
 * settle the world, so that a test can check the outcome on its next line. installNearby files the
 * conveyd under its device's name, and withAgent, and through it stateOf, look it up there, so a
 * device needs its conveyd first.
 */
#include "tests/nearby/NearbyWorld.h"

#include "Daemon/core/TestConveyd.h"
#include "Daemon/hashes/ContactHashRows.h"
#include "Daemon/nearby/NearbyRows.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/nearby/AdvertisementFields.h"

TestThing::TestThing(TestDevice& device, bluetooth::Kind type, Duration interval)
    : device(device),
      advertiser_(*program_.keep(std::make_unique<bluetooth::Advertiser>(program_.program().mainQueue, type))),
      interval_(interval) {}

void TestThing::say(const Dictionary& fields) { sayBytes(*adField::encode(fields)); }

void TestThing::sayBytes(const Bytes& bytes) {
    program_.run([&] { *advertiser_.start(bytes, interval_); });
    device.world.settle();
}

void TestThing::fallSilent() {
    program_.run([&] { advertiser_.stop(); });
    device.world.settle();
}

TestDevice& NearbyWorld::addConveyd(const std::string& name, const Profile& profile, std::vector<AddRows> more) {
    TestDevice& device = addDevice(name, profile);
    installNearby(device, std::move(more));
    return device;
}

// The caller's rows go in ahead of the two added here. Installing again under the same device name
// replaces the map's entry, so conveydOf then answers with the newer program.
TestProgram& NearbyWorld::installNearby(TestDevice& device, std::vector<AddRows> more) {
    more.insert(more.end(), {addContactHashRows, addNearbyRows});
    TestProgram& conveyd = *(daemons_[device.name] = &installConveyd(device, std::move(more)));
    world.settle();
    return conveyd;
}

TestThing NearbyWorld::addThing(const std::string& name, bluetooth::Kind type, Duration interval) {
    return {addDevice(name), type, interval};
}

TestProgram& NearbyWorld::appOn(TestDevice& device) {
    return device.client({.identifier = "com.example.nearby",
                          .entitlements = {{kSFEntitlementClient, true}, {kSFEntitlementSession, true}}});
}

void NearbyWorld::withAgent(const TestDevice& device, const std::function<void(SDNearbyAgent&)>& action) {
    conveydOf(device).run([&] { action(*SDNearbyAgent::sharedNearbyAgent()); });
    world.settle();
}

// The callback holds the client, which would otherwise go when the action returns. It writes to a
// local string, which works because withAgent settles the world before that string is returned.
std::string NearbyWorld::stateOf(const TestDevice& device, const std::string& what) {
    std::string state;
    withAgent(device, [&](SDNearbyAgent&) {
        const auto client = std::make_shared<SFClient>();
        client->diagnosticShow(what, [&state, client](std::string text, const Error&) { state = std::move(text); });
    });
    return state;
}

int NearbyWorld::wakeUpsWithin(Duration time) {
    const Instant begin = world.engine.now();
    std::set<Instant> moments;
    // A set counts moments, not timers: two that fire at the same instant add one. Both ends of
    // the span are left out, and answering false keeps the wait going for its whole length.
    const auto note = [&] {
        if (const Instant now = world.engine.now(); now > begin && now < begin + time) moments.insert(now);
        return false;
    };
    world.advanceUntil(note, time);
    return static_cast<int>(moments.size());
}
