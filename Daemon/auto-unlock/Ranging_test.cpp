#include "Daemon/auto-unlock/Ranging.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

TEST(Ranging, OnlyADistanceBelowThreeMetresIsInRange) {
    const struct {
        const char* name;
        wifi::RangingResults results;
        Error error;
        bool inRange;
        std::int64_t timeoutCode;
    } cases[] = {
        {"near", {Dictionary{{"RANGING_DISTANCE", 2.99}}}, {}, true, 0},
        {"far", {Dictionary{{"RANGING_DISTANCE", 3.0}}, Dictionary{{"RANGING_DISTANCE", 1}}}, {}, false, 0},
        {"says nothing", {Dictionary{{"RANGING_STATUS", 0}}}, {}, false, 0},
        {"no result", {}, {}, false, 0},
        {"a bad status", {Dictionary{{"RANGING_STATUS", -1}, {"RANGING_DISTANCE", 1}}}, {}, false, 0},
        {"a status of a time-out", {Dictionary{{"RANGING_STATUS", -1031}}}, {}, false, 139},
        {"the framework's verdict holds", {wifi::Measurement{{}, 1, false}}, {}, false, 0},
        {"an error", {wifi::Measurement{{}, 1, true}}, posixError(posix::timedOut), false, 60},
    };
    TestWorld world;
    world.addDevice().run([&] {
        for (const auto& each : cases) {
            const RangingVerdict verdict = RangingVerdict::of(each.results, each.error);
            EXPECT_EQ(verdict.inRange, each.inRange) << each.name;
            EXPECT_EQ(verdict.timeout.code, each.timeoutCode) << each.name;
        }
    });
}

TEST(Ranging, AKeyIsFilledUpButNeverCut) {
    TestWorld world;
    world.addDevice().run([] {
        const auto keyFrom = [](std::optional<SecureBytes> key) {
            return std::get<wifi::SecurePeer>(rangingPeerWithKey(Bytes(6), key)).secureRangingKey;
        };
        SecureBytes filled(32, 1);
        filled.resize(64);
        EXPECT_EQ(keyFrom(SecureBytes(32, 1)), filled);
        EXPECT_EQ(keyFrom(SecureBytes(70, 1)), SecureBytes(70, 1));
        EXPECT_EQ(keyFrom({}), SecureBytes(64));
    });
}

}  // namespace
