/*
 * Sets up simulated devices with a key store, a passcode and the auto-unlock features, and locks
 * or unlocks them as a user would. addHousehold() pairs a phone with a watch and then takes the
 * computer through a lock and an unlock, so that the keys have spread when a test starts. Work
 * runs on the device concerned, and the world is settled or advanced before control returns to the
 * test.
 */
#include "tests/auto-unlock-keys/AutoUnlockWorld.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/KeyBag.h"
#include "platform/keystore/SoftServices.h"
#include "platform/settings/LockFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/auto-unlock-keys/AutoUnlockKeysRows.h"
#include "wardend/Wardend.h"

namespace {

void addKeyStoreRow(CoreRegistry& registry) {
    registry.features.push_back({.name = "key store", .order = startOrder::keyStore, .make = [] {
                                     registerSoftKeyServices();
                                     // The row is there for the registration alone, so it has no
                                     // component to give.
                                     return nullptr;
                                 }});
}

}  // namespace

AutoUnlockWorld::AutoUnlockWorld(std::uint64_t seed) : NearbyWorld(seed), features{addAutoUnlockKeysRows} {}

TestDevice& AutoUnlockWorld::addUnlockDevice(const std::string& name, const std::string& deviceClass,
                                             const std::string& account) {
    // A copy, so that the key-store row added below does not pile up in `features` with each
    // device.
    std::vector<AddRows> rows = features;
    rows.push_back(addKeyStoreRow);
    TestDevice& device = addConveyd(name, {deviceClass, account}, std::move(rows));
    device.install(builtManifest("com.velmar.wardend"), startWardend);
    device.run([&] { *setDevicePasscode(device.device, passcode, vkx::passcodeRoundsForTests); });
    world.advance(1s);
    return device;
}

AutoUnlockWorld::Household AutoUnlockWorld::addHousehold() {
    const Household home{addUnlockDevice("Desk", "computer"), addUnlockDevice("Phone", "phone"),
                         addUnlockDevice("Watch", "watch")};
    // pair() returns an error, so an empty result means success.
    CHECK(!pair(home.phone, home.watch));
    world.advance(1s);
    // The change of lock state calls the key manager once more, now that the pairing has had a
    // second to take effect.
    lock(home.desk);
    unlock(home.desk);
    return home;
}

void AutoUnlockWorld::lock(TestDevice& device) {
    device.run([] {
        const testDisk::Spared spared;
        *DeviceLock().lock();
    });
    world.settle();
}

void AutoUnlockWorld::unlock(TestDevice& device) {
    device.run([] {
        const testDisk::Spared spared;
        *DeviceLock().unlock(asBytes(passcode));
    });
    world.settle();
}

bool AutoUnlockWorld::isUnlocked(const TestDevice& device) const {
    // Reads the published fact, so the answer is what programs on the device are told.
    return Facts(device.device).get(facts::lockState) == facts::bagUnlocked;
}
