#include <gtest/gtest.h>

#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftServices.h"
#include "platform/keystore/Vaultine.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"
#include "wardend/Wardend.h"

namespace {

using facts::bagDisabled, facts::bagLocked, facts::bagUnlocked;

struct LockedPhone {
    Result<Subscription*> holdUnlocked(TestProgram& holder, int seconds = 60) {
        const Dictionary options{{kVTNAssertionKey, kVTNAssertionHoldUnlocked}, {kVTNAssertionTimeout, seconds}};
        return &holder.keep(TRY(holder.run([&] { return VTNDeviceLockAssertion(options); })));
    }
    void lock() {
        EXPECT_TRUE(phone.run([] { return DeviceLock().lock(); }));
        world.settle();
    }
    int unlock(std::string_view passcode = "") {
        const int status = phone.run([&] { return VTNUnlockDevice(asBytes(passcode)); });
        world.settle();
        return status;
    }
    std::int64_t bag() const { return Facts(phone.device).get(facts::lockState); }
    bool isScreenLocked() const { return Facts(phone.device).get(facts::uiLocked); }

    std::vector<std::string> heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& wardend = phone.install(builtManifest("com.velmar.wardend"), startWardend);
    TestProgram& app = phone.client();
};

struct KeyBagLock : testing::Test, LockedPhone {};

TEST_F(KeyBagLock, onlyTheRightPasscodeUnlocksAndEachChangeIsPosted) {
    ASSERT_TRUE(setDevicePasscode(phone.device, "1234"));
    EXPECT_EQ(unlock("4321"), kVTNWrongPasscode);
    EXPECT_EQ(unlock("1234"), kVTNSuccess);
    lock();
    EXPECT_EQ(app.run(VTNDeviceUnlockedSinceBoot), 1);
    phone.reboot();
    EXPECT_EQ(app.run(VTNDeviceUnlockedSinceBoot), 0);

    for (const std::string name : {kVaultineLockStatusNotifyToken, kVaultineFirstUnlockNotifyToken})
        app.keep(app.run([&] {
            return NotifyName(name).observe(Program::current().mainQueue, [this, name] {
                heard.push_back(name.substr(name.rfind('.') + 1) + " " + std::to_string(bag()));
            });
        }));
    for (const char* wrong : {"", "123", "12345"}) EXPECT_EQ(unlock(wrong), kVTNWrongPasscode);
    EXPECT_EQ(bag(), bagLocked);
    EXPECT_TRUE(isScreenLocked());

    EXPECT_EQ(unlock("1234"), kVTNSuccess);
    EXPECT_FALSE(isScreenLocked());
    unlock("1234");
    lock();
    phone.setFact(facts::lockState, bagUnlocked);
    EXPECT_EQ(heard, (std::vector<std::string>{"lock_status 0", "first_unlock 0", "lock_status 1", "lock_status 0"}));
    EXPECT_EQ(wardend.starts(), 0);
}

TEST_F(KeyBagLock, aLockThatWasPutOffIsTriedUntilItTakesPlace) {
    ASSERT_TRUE(holdUnlocked(app));
    lock();
    EXPECT_EQ(bag(), bagUnlocked);
    {
        const testDisk::Trouble noDescriptors(phone.folder, testDisk::Trouble::noDescriptor);
        app.kill();
    }
    EXPECT_EQ(bag(), bagUnlocked);
    world.advance(1s);
    EXPECT_EQ(bag(), bagLocked);
}

TEST_F(KeyBagLock, withADisabledBagOnlyTheScreenChanges) {
    phone.setFact(facts::lockState, bagDisabled);
    lock();
    EXPECT_EQ(std::pair(bag(), isScreenLocked()), std::pair(bagDisabled, true));
    EXPECT_EQ(unlock("any"), kVTNWrongPasscode);
    EXPECT_EQ(unlock(), kVTNSuccess);
    EXPECT_EQ(std::pair(bag(), isScreenLocked()), std::pair(bagDisabled, false));
}

TEST(LockAssertion, theBagFollowsTheScreenWhenTheAssertionEnds) {
    using End = void (*)(LockedPhone&, Subscription&);
    const std::pair<const char*, End> ends[] = {
        {"dropped", [](LockedPhone& p, Subscription& held) { p.app.run([&] { held.cancel(); }); }},
        {"timed out", [](LockedPhone& p, Subscription&) { p.world.advance(2s); }},
        {"its program dies", [](LockedPhone& p, Subscription&) { p.app.kill(); }},
        {"wardend dies", [](LockedPhone& p, Subscription&) { p.wardend.kill(); }},
        {"the device restarts", [](LockedPhone& p, Subscription&) { p.phone.reboot(); }},
    };
    for (const auto& [name, end] : ends)
        for (const bool unlocksInBetween : {false, true}) {
            SCOPED_TRACE(name + std::string(unlocksInBetween ? ", after an unlock" : ""));
            LockedPhone p;
            Subscription* held = *p.holdUnlocked(p.app);
            p.lock();
            p.world.advance(59s);
            EXPECT_EQ(std::pair(p.bag(), p.isScreenLocked()), std::pair(bagUnlocked, true));
            if (unlocksInBetween) p.unlock();

            end(p, *held);
            p.world.settle();
            EXPECT_EQ(p.bag(), unlocksInBetween ? bagUnlocked : bagLocked);
            p.world.advance(10s);
            EXPECT_FALSE(p.wardend.running());
        }
}

TEST_F(KeyBagLock, whileSomethingIsHeldNothingWakes) {
    ASSERT_TRUE(holdUnlocked(app, 3600));
    world.advance(10s);  // the launcher has heard that it lasts
    const Instant begin = world.engine.now(), end = begin + 50min;
    EXPECT_FALSE(world.advanceUntil([&] { return world.engine.now() > begin && world.engine.now() < end; }, 50min));
}

TEST_F(KeyBagLock, theLastAssertionCountsAndALockedBagGrantsNone) {
    EXPECT_FALSE(holdUnlocked(app, 0));
    ASSERT_TRUE(holdUnlocked(app, 10));
    ASSERT_TRUE(holdUnlocked(phone.client(), 20));
    lock();
    world.advance(15s);
    EXPECT_EQ(bag(), bagUnlocked);
    world.advance(6s);
    EXPECT_EQ(bag(), bagLocked);

    EXPECT_TRUE(holdUnlocked(app).error().is(posix::domain, posix::notPermitted));
    world.advance(10s);
    EXPECT_FALSE(wardend.running());
}

}  // namespace
