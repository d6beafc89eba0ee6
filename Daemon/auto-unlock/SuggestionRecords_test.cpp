#include "Daemon/auto-unlock/SuggestionRecords.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

TEST(SuggestionRecords, EachOfferWaitsLongerAndTheTwelfthIsTheLast) {
    TestWorld world;
    TestDevice& desk = world.addDevice();
    const auto canSuggest = [&] { return desk.run([] { return canSuggestForDeviceID("watch"); }); };
    for (const int hours : {24, 24, 24, 24, 24, 32, 64, 128, 168, 168, 168, 168}) {
        EXPECT_TRUE(canSuggest());
        desk.run([] { updateDefaultsForDeviceID("watch"); });
        world.advance(1h * hours - 1s);
        EXPECT_FALSE(canSuggest());
        world.advance(2s);
    }
    EXPECT_FALSE(canSuggest());
    EXPECT_TRUE(desk.run([] { return canSuggestForDeviceID("another"); }));
}

}  // namespace
