#include "vuvidir/SFTokenBucket.h"

#include <gtest/gtest.h>

#include "platform/queues/VirtualEngine.h"

TEST(SFTokenBucket, RefillsUpToItsSizeAndLetsRecentIdentifiersPass) {
    VirtualEngine engine;
    SFTokenBucketWithDups bucket(SFTokenBucket(engine, 2, 1s), 2);
    const struct {
        Duration after;
        std::uint64_t identifier;
        bool granted;
    } steps[] = {
        {0s, 1, true},  {0s, 2, true}, {0s, 3, false}, {0s, 1, true}, {999ms, 3, false}, {1ms, 3, true},
        {0s, 1, false}, {0s, 2, true}, {1h, 4, true},  {0s, 5, true}, {0s, 6, false},
    };
    for (const auto& step : steps) {
        engine.advance(step.after);
        EXPECT_EQ(bucket.acquireTokenForIdentifier(step.identifier), step.granted) << "step " << &step - steps;
    }
}
