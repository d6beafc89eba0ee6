#include "vuvidir/SFUtilities.h"

#include <gtest/gtest.h>

#include "platform/settings/Defaults.h"
#include "platform/testing/TestWorld.h"
#include "vuvidir/BrambleCoalescer.h"

namespace {

TEST(BrambleCoalescer, waitsForQuietButNoLongerThanItsGreatestDelay) {
    using Times = std::vector<std::int64_t>;  // milliseconds
    const std::pair<Times, Times> cases[] = {
        {{0}, {500}},
        {{0, 400, 1000}, {900, 1500}},
        {{0, 400, 800, 1200, 1600}, {1300, 2100}},
    };
    for (const auto& [triggers, wanted] : cases) {
        Times actions;
        TestWorld world;
        TestProgram& app = world.addDevice().client();
        const Instant start = world.engine.now();
        const auto queue = app.program().mainQueue;
        auto& coalescer =
            *app.keep(std::make_unique<BrambleCoalescer>(queue, BrambleCoalescer::Delays{500ms, 1300ms}, [&] {
                actions.push_back((world.engine.now() - start) / 1ms);
            }));
        for (const std::int64_t time : triggers) queue->after(time * 1ms, [&] { coalescer.trigger(); });
        world.advance(1min);
        EXPECT_EQ(actions, wanted);
    }
}

TEST(SFUtilities, timesReadAsPeopleSayThem) {
    const std::pair<double, const char*> cases[] = {{0, "0s"},        {0.25, "0.25s"}, {60, "1m"}, {3725.7, "1h 2m 5s"},
                                                    {86401, "1d 1s"}, {-90, "-1m 30s"}};
    for (const auto& [seconds, text] : cases) EXPECT_EQ(SFStringFromTimeInterval(seconds), text);
}

TEST(SFUtilities, aSwitchReadsAsANumberAndAMissingOneAsNothing) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const std::pair<Value, std::optional<std::int64_t>> cases[] = {{true, 1}, {"-45", -45}, {"x", {}}, {Value(), {}}};
    for (const auto& [value, number] : cases) {
        phone.setPreference("key", value);
        EXPECT_EQ(phone.run([] { return Prefs_GetInt64(sharingPreferencesDomain, "key"); }), number);
    }
}

}  // namespace
