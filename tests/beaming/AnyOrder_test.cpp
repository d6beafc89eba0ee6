// Sends from one real daemon to another while things go wrong, at moments and in an order that a seed decides.
//
// BEAMING_SEEDS=4711 plays that seed alone, BEAMING_SEEDS=1-50000 all of these; TEST_LOG=1 shows the devices' logs.

#include <gtest/gtest.h>

#include "platform/values/Text.h"
#include "tests/beaming/SeededRun.h"

// Freed memory is still held back for longer than a step of a send takes, and the runs cost a quarter less.
extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 1000, shareCount = 8;

// Each share reaches all of these.
constexpr const char* commonEnds[] = {
    "sent",        "declined",        "stopped",         "timed out",    "daemon lost",     "the sender leaves",
    "never asked", "Sofa: Completed", "Sofa: Cancelled", "Sofa: Failed", "Sofa: dismissed", "Sofa: lost"};

std::pair<std::uint64_t, std::uint64_t> firstAndLastSeed() {
    const char* setting = std::getenv("BEAMING_SEEDS");
    if (!setting) return {1, usualSeedCount};
    const std::vector<std::string> bounds = split(setting, '-');
    const auto first = parseNumber<std::uint64_t>(bounds.front()), last = parseNumber<std::uint64_t>(bounds.back());
    if (!first || !last) fatal("BEAMING_SEEDS is neither a number nor FIRST-LAST");
    return {*first, *last};
}

class AnyOrder : public testing::TestWithParam<std::uint64_t> {};

TEST_P(AnyOrder, EndsOnceAndTruthfullyAndLeavesNothingBehind) {
    const auto [first, last] = firstAndLastSeed();
    std::map<std::string, int> counts;
    for (std::uint64_t seed = first + GetParam(); seed <= last; seed += shareCount) {
        SeededRun run{Plan(seed)};
        run.play();
        for (const std::string& end : run.reached) ++counts[end];
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (last - first + 1 < usualSeedCount) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed ends in \"" << end << '"';
}

INSTANTIATE_TEST_SUITE_P(Shares, AnyOrder, testing::Range<std::uint64_t>(0, shareCount));

TEST(Seeds, BringTheSameRunBack) {
    for (std::uint64_t seed = 1; seed <= 5; ++seed) {
        SeededRun first{Plan(seed)}, second{Plan(seed)};
        first.play();
        second.play();
        EXPECT_EQ(first.course, second.course) << "seed " << seed;
    }
}

}  // namespace
