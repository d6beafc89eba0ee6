// Three devices send to each other and change their keychains while a seed moves them, cuts them off, locks them and
// kills their programs.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "platform/testing/Seeds.h"
#include "tests/neighbourhood/MessageRun.h"

extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 24, shareCount = 2;

// Each share reaches all of these.
constexpr const char* commonEnds[] = {"sent",
                                      "timed out",
                                      "no route",
                                      "replaced",
                                      "receipt",
                                      "from storage",
                                      "at once",
                                      "reported to a later life",
                                      "seen twice after a crash",
                                      "synced item"};

class AnyOrder : public testing::TestWithParam<std::uint64_t> {};

TEST_P(AnyOrder, KeepsThePromisesOfMessagesAndEndsWithEqualKeychains) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first + GetParam(); seed <= seeds.last; seed += shareCount) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        MessageRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

INSTANTIATE_TEST_SUITE_P(Shares, AnyOrder, testing::Range<std::uint64_t>(0, shareCount));

}  // namespace
