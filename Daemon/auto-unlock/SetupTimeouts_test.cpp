#include "Daemon/auto-unlock/SetupTimeouts.h"

#include <gtest/gtest.h>

#include "platform/settings/AccountFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(SetupTimeouts, TheServersValueIsTakenForItsShareOfCalls) {
    const struct {
        Value percentage;
        int least, most;  // of 200
    } cases[] = {{100, 200, 200}, {30, 35, 85}, {0, 0, 0}, {101, 0, 0}, {-1, 0, 0}, {"100", 0, 0}};
    TestWorld world;
    TestDevice& desk = world.addDevice();
    for (const auto& each : cases) {
        const Dictionary bag{{"au-setup-response-timeout", 7},
                             {"au-setup-response-timeout-percentage", each.percentage}};
        desk.setFact(facts::serverBags, Dictionary{{"0", bag}});
        int taken = 0;
        desk.run([&] {
            for (int call = 0; call < 200; ++call) {
                const SetupTimeout timeout = SDAutoUnlockSetupResponseTimeout();
                EXPECT_EQ(timeout.seconds, timeout.fromServer ? 7 : 60);
                taken += timeout.fromServer;
            }
        });
        EXPECT_GE(taken, each.least) << each.percentage.description();
        EXPECT_LE(taken, each.most) << each.percentage.description();
    }
}

}  // namespace
