// A group of five lasts a year, while a seed lets them come, go and write, be away for weeks, and change their phones.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "platform/testing/Seeds.h"
#include "tests/conversations/GroupRun.h"

namespace {

constexpr std::uint64_t usualSeedCount = 16, shareCount = 4;

// Each share reaches all of these.
constexpr const char* commonEnds[] = {"added",        "removed",          "left",
                                      "renamed",      "given up",         "corrected an address",
                                      "lost a phone", "away for a while", "away for five weeks"};

class GroupOverAYear : public testing::TestWithParam<std::uint64_t> {};

TEST_P(GroupOverAYear, AllAgreeWhoIsInItAndHaveWhatWasSentToThem) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first + GetParam(); seed <= seeds.last; seed += shareCount) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        GroupRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

INSTANTIATE_TEST_SUITE_P(Shares, GroupOverAYear, testing::Range<std::uint64_t>(0, shareCount));

}  // namespace
