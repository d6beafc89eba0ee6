#include "platform/testing/TestWorld.h"

#include <gtest/gtest.h>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"

namespace {

TEST(TestWorld, aKilledProgramLosesItsObjectsAndConnectionsWhoeverHoldsThem) {
    bool ended = false;
    std::unique_ptr<Stream> heldByTheTest;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram &service = phone.client(), &app = phone.client();
    const auto& listener = service.keep(service.run([&] {
        return kondu::LauncherLine::current()->listen([&](std::unique_ptr<Stream> stream, auto) {
            stream->received = [](std::string_view bytes) { return bytes.size(); };
            stream->ended = [&] { ended = true; };
            service.keep(std::move(stream))->start(Program::current().mainQueue);
        });
    }));
    heldByTheTest = app.run([&] { return kondu::LauncherLine::current()->connect(listener.endpoint); });
    const std::weak_ptr<int> kept = app.keep(std::make_shared<int>());
    world.settle();
    EXPECT_FALSE(ended || kept.expired());

    app.kill();
    EXPECT_TRUE(ended && kept.expired());
    heldByTheTest.reset();
}

TEST(TestWorld, whatADevicePublishesIsThereForEveryLifeAndAProgramMayEndAsItStarts) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    phone.publishInEachProgram<int>(std::make_shared<int>(7));
    TestProgram& tool = phone.client({.arguments = {"a", "b"}}, [](const Arguments& arguments) {
        Program::current().exit(*Program::current().find<int>() + static_cast<int>(arguments.size()));
    });
    tool.start();
    EXPECT_EQ(tool.exitStatuses(), (std::vector{9, 9}));
}

TEST(TestWorld, aProgramThatStartsWithTheDeviceFindsAllOthers) {
    for (std::uint64_t seed = 0; seed < 20; ++seed) {
        TestWorld world(seed);
        TestDevice& phone = world.addDevice();
        phone.install({.identifier = "rooster", .runAtLoad = true}, [] { NotifyName("dawn").post(); });
        for (const char* other : {"a", "b", "c", "d", "e", "f", "g"}) phone.install({.identifier = other});
        TestProgram& sleeper = phone.install({.identifier = "sleeper", .notifyNames = {"dawn"}});
        phone.reboot();
        EXPECT_TRUE(sleeper.running()) << seed;
    }
}

TEST(TestWorld, theSeedDecidesEachDevicesRandomNumbers) {
    const auto numbers = [](std::uint64_t seed) {
        TestWorld world(seed);
        return std::array{world.addDevice().device.random.number(), world.addDevice().device.random.number()};
    };
    EXPECT_EQ(numbers(1), numbers(1));
    EXPECT_NE(numbers(1)[0], numbers(1)[1]);
    EXPECT_NE(numbers(1)[1], numbers(2)[0]);
}

}  // namespace
