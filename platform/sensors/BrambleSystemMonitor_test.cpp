/*
 * Drives one monitor on a simulated phone and records as text what its handlers find when they
 * run. A table of fact changes is applied in order, each on top of the state that the earlier ones
 * left, and the record is emptied after each step. At the end a handler invalidates the monitor,
 * to show that no other handler runs after it.
 */
#include "platform/sensors/BrambleSystemMonitor.h"

#include <gtest/gtest.h>

#include "platform/log/Log.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(BrambleSystemMonitor, aHandlerRunsOnlyForARealChangeAndFindsTheNewAnswer) {
    std::string heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client();
    // The monitor is made inside the program because its default queue is that of the current
    // program.
    auto& monitor = *app.keep(app.run([] { return std::make_unique<BrambleSystemMonitor>(); }));
    // Entries are joined without a separator, so a second handler running in the same step would
    // spoil the comparison.
    const auto hear = [&](const char* what, auto answer) {
        heard += formatText("%s %d", what, static_cast<int>(answer));
    };
    app.run([&] {
        monitor.screenOnChangedHandler = [&] { hear("screen", monitor.screenOn()); };
        monitor.systemLockStateChangedHandler = [&] { hear("lock", monitor.systemLockState()); };
        monitor.bluetoothAddressChangedHandler = [&] {
            // The last byte stands for the whole address: FF gives 255, and no address gives 0.
            hear("address", monitor.bluetoothAddressData().value_or(Bytes{0}).back());
        };
        monitor.wifiStateChangedHandler = [&] { hear("wifi", monitor.wifiState()); };
        monitor.callChangedHandler = [&] { hear("calls", monitor.activeCallCount()); };
        monitor.dugoranChangedHandler = [&] { hear("cloud", monitor.dugoranAvailable()); };
        monitor.primaryVelmarIDChangedHandler = [&] { hear("account", monitor.primaryVelmarIDIsDXA2()); };
        monitor.activateWithCompletion([&] { hear("active", monitor.systemLockState()); });
        // Even the completion must not run inside the call that activates the monitor.
        EXPECT_EQ(heard, "");
    });
    world.settle();
    EXPECT_EQ(std::exchange(heard, ""), "active 1");

    // The order of the steps matters. An empty text means silence: bagLocked after bagLocking is
    // still lock state 2, and "Work" after "Home" is still connected. The step from "kim" to "sam"
    // is heard although the second factor stays 1, because the account's name is part of the
    // comparison.
    const std::tuple<const FactInfo*, Value, const char*> steps[] = {
        {&facts::screenOn, false, "screen 0"},
        {&facts::lockState, facts::bagLocking, "lock 2"},
        {&facts::lockState, facts::bagLocked, ""},
        {&facts::lockState, facts::bagDisabled, "lock 4"},
        {&facts::uiLocked, true, "lock 2"},
        {&facts::bluetoothAddress, "00:11:22:33:44:FF", "address 255"},
        {&facts::bluetoothAddress, "00:11", "address 0"},
        {&facts::wifiNetwork, "Home", "wifi 40"},
        {&facts::wifiNetwork, "Work", ""},
        {&facts::wifi, false, "wifi 10"},
        {&facts::activeCalls, 2, "calls 2"},
        {&facts::cloudDataAvailable, false, "cloud 0"},
        {&facts::accountName, "kim", "account 1"},
        {&facts::accountName, "sam", "account 1"},
        {&facts::accountTwoFactor, false, "account 0"},
    };
    for (const auto& [fact, value, wanted] : steps) {
        phone.setFact(*fact, value);
        EXPECT_EQ(std::exchange(heard, ""), wanted) << fact->name;
    }

    // Both facts really change here, the screen from off to on and the calls from 2 to 0. The
    // screen's handler is queued first and invalidates the monitor, so "calls 0" must never be
    // heard.
    app.run([&] {
        monitor.screenOnChangedHandler = [&] { monitor.invalidate(); };
        *Facts().set(facts::screenOn, true);
        *Facts().set(facts::activeCalls, 0);
    });
    world.settle();
    EXPECT_EQ(heard, "");
}

}  // namespace
