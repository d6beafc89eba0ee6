#include "platform/settings/Facts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(Facts, observersHearRealChangesOfTheirFactOnTheirDevice) {
    std::vector<std::string> heard;
    TestWorld world;
    TestDevice &phone = world.addDevice("phone"), &watch = world.addDevice("watch");
    TestProgram& app = phone.client();
    Subscription& observing = app.keep(app.run([&] {
        return Facts().observe(facts::deviceClass, Program::current().mainQueue,
                               [&] { heard.push_back(Facts().get(facts::deviceClass)); });
    }));

    phone.setFact(facts::deviceClass, "tablet");
    phone.setFact(facts::deviceClass, "tablet");
    phone.setFact(facts::deviceName, "other");
    watch.setFact(facts::deviceClass, "watch");
    EXPECT_FALSE(app.run([] { return Facts().set(facts::deviceClass, 5); }));
    phone.setFact(facts::deviceClass, {});
    observing.cancel();
    phone.setFact(facts::deviceClass, "computer");
    EXPECT_EQ(heard, (std::vector<std::string>{"tablet", "phone"}));
}

TEST(Facts, twoWritersLoseNoChange) {
    constexpr std::ptrdiff_t rounds = 20;
    TestWorld world;
    const Device& phone = world.addDevice().device;
    const auto add = [&](int number) {
        for (int round = 0; round < rounds; ++round)
            EXPECT_TRUE(Facts(phone).update(facts::followUpItems, [&](Array& items) { items.push_back(number); }));
    };
    std::thread rival(add, 1);
    add(2);
    rival.join();
    const Array items = Facts(phone).get(facts::followUpItems);
    EXPECT_EQ(std::pair(std::ranges::count(items, Value(1)), std::ranges::count(items, Value(2))),
              std::pair(rounds, rounds));
}

TEST(Facts, anUnlockIsRememberedUntilTheDeviceRestarts) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Facts state(phone.device);
    phone.setFact(facts::lockState, facts::bagLocked);
    EXPECT_TRUE(state.wasUnlockedSinceBoot());

    phone.reboot();
    EXPECT_EQ(state.get(facts::lockState), facts::bagLocked);
    EXPECT_FALSE(state.wasUnlockedSinceBoot());

    phone.setFact(facts::lockState, facts::bagUnlocked);
    phone.setFact(facts::lockState, facts::bagLocked);
    EXPECT_TRUE(state.wasUnlockedSinceBoot());
}

TEST(Facts, aDamagedFileOfTheLockLocksTheDeviceAndCostsNothingElse) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Facts state(phone.device);
    phone.setFact(facts::accountName, "ann");
    *replaceFile(phone.folder / "urgent-facts.plist", asBytes("damaged"));
    for (const char* wrist : {"", "on"}) {
        if (*wrist) phone.setFact(facts::wrist, wrist);
        EXPECT_EQ(state.get(facts::lockState), facts::bagLocked);
        EXPECT_TRUE(state.get(facts::uiLocked));
        EXPECT_EQ(state.read()->get(facts::accountName), "ann");
    }
}

TEST(Facts, theLockOfAnEarlierVersionIsTakenOver) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Facts state(phone.device);
    const SettingsFile earlier = state.file(FactInfo::Lasts::always);
    for (const char* wrist : {"on", "undetected"}) {
        ASSERT_TRUE(earlier.update([&](Dictionary& stored) {
            stored.merge({{"lock-state", facts::bagLocked}, {"wrist", wrist}, {"name", "Ann's"}});
        }));
        ASSERT_TRUE(state.makeRoomForLock());
        EXPECT_EQ(state.get(facts::lockState), facts::bagLocked);
        EXPECT_EQ(state.get(facts::wrist), "on") << "the newer one counts";
        EXPECT_FALSE(earlier.read().contains("lock-state"));
        EXPECT_EQ(state.get(facts::deviceName), "Ann's");
    }
}

}  // namespace
