/*
 * Checks on real files that appendEntry() keeps entries whole, makes its folder again, replaces
 * full files and takes back what did not fit.
 */
#include "platform/metrics/MetricsFile.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "platform/testing/FullDisk.h"
#include "platform/values/Text.h"

namespace {

struct MetricsFile : testing::Test {
    static std::string contentOf(const Path& path) { return std::string(asText(*readFile(path))); }

    TemporaryFolder device;
    const Path file = device.path() / "Metrics" / "lines";
};

TEST_F(MetricsFile, EntriesOfSeveralWritersStayWhole) {
    constexpr int entriesEach = 300;
    // The lengths differ widely, so a mixed or torn line would show up as a key of its own in the
    // counts.
    const std::string a(100, 'a'), b(5000, 'b');
    {
        // The threads are joined at the end of this block, so the file is complete when it is
        // read.
        std::vector<std::jthread> writers;
        for (const std::string& line : {a, b}) {
            writers.emplace_back([this, line] {
                for (int count = 0; count < entriesEach; ++count)
                    EXPECT_TRUE(metrics::appendEntry(file, asBytes(line + "\n")));
            });
        }
    }
    std::map<std::string, int> counts;
    for (const std::string& line : split(trimmed(contentOf(file)), '\n')) ++counts[line];
    EXPECT_EQ(counts, (std::map<std::string, int>{{a, entriesEach}, {b, entriesEach}}));
}

TEST_F(MetricsFile, GoesOnAfterTheUserDeletedIt) {
    *metrics::appendEntry(file, asBytes("one"));
    std::filesystem::remove_all(file.parent_path());
    *metrics::appendEntry(file, asBytes("two"));
    EXPECT_EQ(contentOf(file), "two");
}

TEST_F(MetricsFile, AFullFileReplacesTheOldOne) {
    // With a limit of 5, "bbb" takes the file from 3 to 6 bytes and so moves it away. "ddd" does
    // the same and replaces "aaabbb"; "eee" begins a new file.
    for (const char* entry : {"aaa", "bbb", "ccc", "ddd", "eee"}) *metrics::appendEntry(file, asBytes(entry), 5);
    EXPECT_EQ(contentOf(file.native() + ".old"), "cccddd");
    EXPECT_EQ(contentOf(file), "eee");
}

TEST_F(MetricsFile, AnEntryThatDoesNotFitLeavesNothing) {
    *metrics::appendEntry(file, asBytes("one"));
    {
        const FullDisk disk(5);
        EXPECT_FALSE(metrics::appendEntry(file, asBytes("two")));
    }
    // Neither the earlier entry nor the file's end may show a trace of the failed one.
    EXPECT_EQ(contentOf(file), "one");
}

}  // namespace
