// Sends from one real daemon to another while things go wrong, at moments and in an order that a seed decides.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-50000 all of these; TEST_LOG=1 shows the devices' logs.

#include <gtest/gtest.h>

#include "platform/testing/Seeds.h"
#include "tests/beaming/SeededRun.h"

// Freed memory is still held back for longer than a step of a send takes, and the runs cost a quarter less.
extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 1000, shareCount = 8;

// Each share reaches all of these.
constexpr const char* commonEnds[] = {"sent",
                                      "declined",
                                      "stopped",
                                      "timed out",
                                      "daemon lost",
                                      "the sender leaves",
                                      "never asked",
                                      "Sofa: Completed",
                                      "Sofa: Cancelled",
                                      "Sofa: Failed",
                                      "Sofa: dismissed",
                                      "Sofa: lost",
                                      "imported",
                                      "saved, but not imported",
                                      "converting"};

class AnyOrder : public testing::TestWithParam<std::uint64_t> {};

TEST_P(AnyOrder, EndsOnceAndTruthfullyAndLeavesNothingBehind) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first + GetParam(); seed <= seeds.last; seed += shareCount) {
        SeededRun run{Plan(seed)};
        run.play();
        for (const std::string& end : run.reached) ++counts[end];
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed ends in \"" << end << '"';
}

INSTANTIATE_TEST_SUITE_P(Shares, AnyOrder, testing::Range<std::uint64_t>(0, shareCount));

TEST(SameSeeds, BringTheSameRunBack) {
    for (std::uint64_t seed = 1; seed <= 5; ++seed) {
        SeededRun first{Plan(seed)}, second{Plan(seed)};
        first.play();
        second.play();
        EXPECT_EQ(first.course, second.course) << "seed " << seed;
    }
}

}  // namespace
