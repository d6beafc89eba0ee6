/*
 * Checks what a log line looks like once it reaches a sink: which levels pass, what is hidden, and
 * how arguments are shown. Most tests run a task through logged(), which gives it a fresh program
 * with a MemoryLog, and compare the entries that come back. The last one has two FileLogs share a
 * path.
 */
#include "platform/log/Log.h"

#include <gtest/gtest.h>

#include "platform/log/FileLog.h"
#include "platform/log/LogControl.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

namespace {

constexpr Log testLog{"test"};

std::vector<LogEntry> logged(LogOptions options, const Task& task) {
    VirtualEngine engine;
    Device device(engine, {});
    Program program(device, "program");
    const auto sink = std::make_shared<MemoryLog>(options);
    program.publish<LogSink>(sink);
    // sync() returns when the task is done, so the entries read next are complete.
    program.mainQueue->sync(task);
    return sink->entries();
}

TEST(Log, HidesWhatIsNotMarkedPublic) {
    const Task write = [] {
        testLog.debug("below the level");
        // The error shows its domain and code in both runs, but "(path)" only with showsPrivate.
        // The closing line break of the format is not in the entry.
        testLog.error("%@ %{public}s %@ %d %{private}d %@\n", "secret", "open", Value(Array{1}), 5, 6,
                      statusError(-1, "path"));
    };
    const auto hiding = logged({}, write), showing = logged({.showsPrivate = true}, write);
    ASSERT_EQ(hiding.size(), 1u);
    EXPECT_EQ(hiding[0].text, "<private> open <private> 5 <private> OSStatus -1");
    EXPECT_EQ(showing.at(0).text, "secret open [1] 5 6 OSStatus -1 (path)");
}

TEST(Log, AControlOpensAllButWhatIsMarkedPrivate) {
    const auto entries = logged({}, [] {
        // The good rule before the bad one must not take effect either, so "refused" is still
        // hidden below.
        EXPECT_FALSE(LogControl(".*:flags=public,.*:level=loud"));
        testLog.info("%@", "refused");
        EXPECT_TRUE(LogControl("?.*:level=chatty,.*:flags=public"));
        testLog.debug("%@ %{private}@ %{private}d", "name", "secret", 7);
    });
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].text, "<private>");
    EXPECT_EQ(entries[1].text, "name <private> <private>");
}

// The int -2 fills eight hex digits, not sixteen, because its size is passed along. 1ull << 63
// stays positive under "%lld" because its type is unsigned.
TEST(Log, ShowsArgumentsByTheirOwnType) {
    EXPECT_EQ(
        formatText("%08X %.2f %lld %s %d 100%% %s %s %@", -2, 0.5, 1ull << 63, true, false, 7, std::optional<int>()),
        "FFFFFFFE 0.50 9223372036854775808 yes 0 100% 7 (null) <missing>");
}

TEST(Log, NoArgumentCanPassForAnEntry) {
    const auto entries = logged({}, [] { testLog.notice("%{public}s", "a\n2026 forged\r\x1b"); });
    // The carriage return and the escape each became one space, hence the two before the last line
    // break.
    EXPECT_EQ(entries.at(0).line(), "2026-01-01T00:00:00.000Z program 40 [test] a\n    2026 forged  \n");
}

TEST(Log, NoArgumentCanFillIt) {
    const auto entries = logged({}, [] { testLog.notice("%{public}s", std::string(1 << 20, 'x')); });
    EXPECT_LT(entries.at(0).text.size(), 20'000u);
}

TEST(FileLog, IsRotatedOnceThoughTwoProgramsWrite) {
    const TemporaryFolder folder;
    const Path path = FileLog::pathIn(folder.path());
    // A line takes 85 bytes, so two make 170 and pass the limit of 150. The file and its ".1" must
    // then hold two lines each.
    FileLog first(path, {}, 150), second(path, {}, 150);
    const LogEntry entry{{}, "p", "c", 40, std::string(50, 'x')};
    for (FileLog* log : {&first, &second, &first, &second}) log->write(entry);
    EXPECT_EQ(readFile(path)->size(), 2 * entry.line().size());
    EXPECT_EQ(readFile(path.native() + ".1")->size(), 2 * entry.line().size());
}

}  // namespace
