#include "platform/settings/DynamicStore.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/testing/TestWorld.h"

namespace {

TEST(DynamicStore, aWatcherHearsOfItsKeysAndValuesLastUntilTheRestart) {
    Array heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client();
    app.keep(app.run([&] {
        return DynamicStore().watch({"a", "b"}, Program::current().mainQueue,
                                    [&] { heard.push_back(DynamicStore().copy("a")); });
    }));
    const std::pair<const char*, Value> writes[] = {{"a", 1}, {"a", 1}, {"other", 2}, {"b", "x"}, {"a", {}}};
    for (const auto& write : writes) {
        EXPECT_TRUE(phone.run([&] { return DynamicStore().set(write.first, write.second); }));
        world.settle();
    }
    EXPECT_EQ(heard, (Array{1, 1, Value()}));
    EXPECT_EQ(DynamicStore(phone.device).copyAll(), (Dictionary{{"b", "x"}, {"other", 2}}));

    phone.reboot();
    EXPECT_EQ(DynamicStore(phone.device).copyAll(), Dictionary());
}

TEST(DynamicStore, twoWritersLoseNoUpdateAndAFailedWriteSaysWhy) {
    TestWorld world;
    const Device& phone = world.addDevice().device;
    const auto count = [&] {
        for (int round = 0; round < 20; ++round)
            EXPECT_TRUE(DynamicStore(phone).update("n", [](Value& n) { n = n.to<int>().value_or(0) + 1; }));
    };
    std::thread rival(count);
    count();
    rival.join();
    EXPECT_EQ(DynamicStore(phone).copy("n").to<int>(), 40);

    remove_all(phone.runFolder());
    ASSERT_TRUE(replaceFile(phone.runFolder(), {}));
    EXPECT_NE(DynamicStore(phone).set("n", 1).error().code, 0);
}

}  // namespace
