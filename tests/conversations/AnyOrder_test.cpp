// Three devices write to each other, read and delete, while a seed cuts them off, fills their disks and kills their
// programs.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include "platform/testing/Seeds.h"
#include "tests/conversations/ConversationRun.h"

extern "C" const char* __asan_default_options() {
    return "quarantine_size_mb=8:allocator_release_to_os_interval_ms=-1";
}

namespace {

constexpr std::uint64_t usualSeedCount = 12;

constexpr const char* commonEnds[] = {"told as sent",
                                      "sent by itself",
                                      "never taken",
                                      "read",
                                      "deleted",
                                      "full disk",
                                      "killed before posting",
                                      "killed before acknowledging",
                                      "fell back",
                                      "switched store",
                                      "attachment",
                                      "MMS",
                                      "helper killed"};

TEST(AnyOrder, NoMessageIsLostOrDoubled) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        ConversationRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

}  // namespace
