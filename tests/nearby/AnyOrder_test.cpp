// A phone, its watch and a stranger discover each other, send frames and hold sessions while a seed moves them,
// switches their radios and restarts their daemons.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "platform/testing/Seeds.h"
#include "tests/nearby/NearbyRun.h"

extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 12;

constexpr const char* commonEnds[] = {
    "found",          "changed",       "lost",        "interrupted", "invalidated by a handler",
    "frame 0",        "pipe 0",        "frame -6745", "pipe -6745",  "session 0",
    "session -6727",  "session -6753", "request 0",   "event 0",     "request -6722",
    "proven session", "plain session", "session cut",
};

TEST(AnyOrder, EverythingEndsOnceAndNothingIsLeft) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        NearbyRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

}  // namespace
