#include <gtest/gtest.h>

#include <cmath>

#include "Daemon/nearby/power/SDBLEPowerSourceContainer.h"
#include "Daemon/nearby/power/SDPowerSourceManager.h"
#include "platform/log/Log.h"
#include "platform/power/PowerFacts.h"
#include "platform/power/SFPowerSourceMonitor.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"
#include "wardend/Wardend.h"

namespace {

SFPowerSource bud(std::string part, double level = 0.5) {
    return {.transportType = "Bluetooth",
            .name = "Buds",
            .accessoryID = "AA",
            .partID = std::move(part),
            .chargeLevel = level};
}

struct PowerSources : testing::Test {
    void watch(std::uint32_t changeFlags = SFPowerSourceMonitor::anyChange) {
        monitor = app.keep(app.run([] { return std::make_unique<SFPowerSourceMonitor>(); })).get();
        const auto hear = [this](const char* what) {
            return [this, what](const SFPowerSource& source, auto...) {
                heard += formatText("%s%s%s %.2f;", what, source.name, source.partID, source.chargeLevel);
            };
        };
        app.run([&] {
            monitor->changeFlags = changeFlags;
            monitor->foundHandler = hear("+");
            monitor->changedHandler = hear("~");
            monitor->lostHandler = hear("-");
            monitor->invalidationHandler = [this] { heard += "invalidated;"; };
            monitor->activateWithCompletion([this](const Error&) { heard += "active;"; });
        });
    }
    std::string news() {
        world.settle();
        return std::exchange(heard, "");
    }
    int publish(const std::optional<SFPowerSource>& source) {
        return daemon.run([&] { return SDPowerSourceManager::sharedPowerSourceManager()->publishPowerSource(source); });
    }
    void invalidate(const SFPowerSource& source) {
        daemon.run([&] { SDPowerSourceManager::sharedPowerSourceManager()->invalidatePowerSource(source); });
    }

    std::string heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& wardend = phone.install(builtManifest("com.velmar.wardend"), startWardend);
    TestProgram &app = phone.client(), &daemon = phone.client();
    SFPowerSourceMonitor* monitor = nullptr;
};

TEST_F(PowerSources, aSourceThatHasGoneLeavesTheListAsSoonAsTheDiskHasRoom) {
    watch();
    publish(bud("Left"));
    news();
    {
        const testDisk::Trouble full(phone.folder);
        daemon.kill();
    }
    EXPECT_EQ(news(), "");
    world.advance(10s);
    EXPECT_EQ(news(), "-BudsLeft 0.50;");
}

TEST_F(PowerSources, theMonitorFollowsTheBatteryWithoutWardendUntilItIsInvalidated) {
    watch();
    EXPECT_EQ(news(), "active;+Battery 1.00;");
    phone.setFact(facts::batteryLevel, 40);
    EXPECT_TRUE(internalBattery(phone.device).charging);
    phone.setFact(facts::externalPower, false);
    phone.setFact(facts::externalPower, false);
    EXPECT_EQ(news(), "~Battery 0.40;~Battery 0.40;");
    EXPECT_EQ(wardend.starts(), 0);

    publish(bud("Left"));
    EXPECT_EQ(news(), "+BudsLeft 0.50;");
    app.run([&] {
        monitor->invalidate();
        monitor->invalidate();
    });
    phone.setFact(facts::batteryLevel, 30);
    EXPECT_EQ(news(), "invalidated;");

    app.run([&] {
        SFPowerSourceMonitor brief;
        brief.foundHandler = [&](const SFPowerSource&) { heard += "too late"; };
        brief.activateWithCompletion([&](const Error&) { heard += "too late"; });
        brief.invalidate();
    });
    EXPECT_EQ(news(), "");
}

TEST_F(PowerSources, theManagerMergesByAccessoryAndPart) {
    EXPECT_EQ(publish(bud("Left")), 0);
    watch(SFPowerSourceMonitor::chargeChanged);
    EXPECT_EQ(publish(bud("Right")), 0);
    EXPECT_EQ(news(), "active;+Battery 1.00;+BudsLeft 0.50;+BudsRight 0.50;");

    SFPowerSource update{.accessoryID = "AA", .partID = "Left", .charging = true, .chargeLevel = 0.6};
    EXPECT_EQ(publish(update), 0);
    EXPECT_EQ(news(), "~BudsLeft 0.60;");
    update.temperature = 30;
    publish(update);
    EXPECT_EQ(news(), "");
    const SFPowerSource left = allPowerSources(phone.device).at(1);
    EXPECT_EQ(std::tuple(left.present, left.state, left.temperature), std::tuple(true, "AC Power", 30));

    invalidate(update);  // of no transport
    EXPECT_EQ(news(), "");
    invalidate(bud("Left"));
    EXPECT_EQ(news(), "-BudsLeft 0.60;");
}

TEST_F(PowerSources, whatIsRefusedChangesNothing) {
    EXPECT_EQ(publish(std::nullopt), -6705);
    EXPECT_EQ(publish(SFPowerSource{.type = "InternalBattery"}), -6705);
    for (std::size_t part = 0; part < publishedPowerSourcesMax; ++part)
        ASSERT_EQ(publish(bud(std::to_string(part))), 0);
    const auto before = allPowerSources(phone.device);
    EXPECT_EQ(publish(bud("surplus")), kPowerSourceNoRoom);
    EXPECT_EQ(publish(bud("0", NAN)), -6705);
    EXPECT_TRUE(allPowerSources(phone.device) == before);
    EXPECT_EQ(publish(bud("0", 1)), 0);
}

TEST_F(PowerSources, aSourceOutlivesWardendButNotItsProgram) {
    publish(bud("Case"));
    wardend.kill();
    world.advance(10s);
    EXPECT_EQ(wardend.starts(), 2);
    EXPECT_EQ(allPowerSources(phone.device).size(), 2u);

    wardend.kill();
    daemon.kill();
    world.advance(1min);
    EXPECT_EQ(allPowerSources(phone.device).size(), 1u);
    EXPECT_FALSE(wardend.running());
}

TEST_F(PowerSources, aContainerEndsThirtySecondsAfterItsLastTrigger) {
    auto& container = *daemon.keep(
        daemon.run([] { return std::make_unique<SDBLEPowerSourceContainer>(bud(""), Program::current().mainQueue); }));
    int ends = 0;
    daemon.run([&] {
        container.setInvalidationHandler([&] { ++ends; });
        EXPECT_EQ(container.publish(), 0);
        container.powerSource.partID = "Case";
        EXPECT_EQ(container.publish(), 0);
    });
    world.advance(29s);
    watch();
    daemon.run([&] { container.trigger(); });
    world.advance(29s);
    EXPECT_EQ(news(), "active;+Battery 1.00;+BudsCase 0.50;");
    world.advance(1s);
    EXPECT_EQ(news(), "-BudsCase 0.50;");

    daemon.run([&] {
        EXPECT_EQ(container.publish(), -6703);
        container.invalidate();
    });
    EXPECT_EQ(ends, 1);
}

}  // namespace
