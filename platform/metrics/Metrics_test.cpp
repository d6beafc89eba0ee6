/*
 * Checks what the reporting functions leave in the files of a device that lives in a temporary
 * folder, with a clock the test can set. Reports are made on the program's main queue, and the
 * files are read back after sync() has returned.
 */
#include "platform/metrics/Metrics.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/testing/RecordedMetrics.h"

namespace {

PROTO_RECORD(Sample, (1, u64, timestamp)(2, u32, count));

// The order matters: the device uses the engine and the folder, and the program uses the device,
// so each is made after what it needs and destroyed before it.
struct Metrics : testing::Test {
    TemporaryFolder folder;
    VirtualEngine engine;
    Device device{engine, folder.path()};
    Program program{device, "program"};
    RecordedMetrics recorded{folder.path()};
};

TEST_F(Metrics, TheRecordsFileIsOneMessageOfEntries) {
    // 0.125 has an exact binary form, so it becomes 125 milliseconds without rounding.
    engine.setWallTime({0.125});
    program.mainQueue->sync([] {
        SFQMTSubmit(7, [] {
            Sample sample;
            sample.count = 5;
            return sample;
        });
    });
    EXPECT_EQ(toHex(*readFile(folder.path() / "Metrics/records.pb")),
              "0a1008071206" + toHex(asBytes("Sample")) + "1a021005207d");
}

TEST_F(Metrics, HalfARecordThatALossOfPowerHasLeftHidesNoLaterOne) {
    const auto submit = [](std::uint32_t identifier) {
        SFQMTEnsureInitialized();
        SFQMTSubmit(identifier, Sample());
    };
    const Path file = folder.path() / "Metrics/records.pb";
    program.mainQueue->sync([&] { submit(1); });
    const Bytes whole = *readFile(file);
    // Tries every length at which a second record can be torn, from one byte to all but the last.
    // The start-up call must cut it off each time, leaving the first record and the new one.
    for (std::size_t left = 1; left < whole.size(); ++left) {
        Bytes torn = whole;
        torn.insert(torn.end(), whole.begin(), whole.begin() + left);
        *replaceFile(file, torn);
        program.mainQueue->sync([&] { submit(2); });
        ASSERT_EQ(recorded.entries().size(), 2u) << left;
        EXPECT_EQ(recorded.entries().back().identifier, 2u) << left;
    }
}

TEST_F(Metrics, AnEventStaysOneLineWhateverItHolds) {
    program.mainQueue->sync([] { SFMetricsLog("event", {{"text", "a\n{}"}, {"number", NAN}}); });
    // JSON has no NaN, so null is expected in its place, and the line break in the text must not
    // split the line.
    const Dictionary line{{"event", "event"}, {"fields", Dictionary{{"text", "a\n{}"}, {"number", Value()}}}};
    EXPECT_EQ(recorded.lines(metrics::eventsFile), std::vector{line});
}

// An ordinary file takes the place of the metrics folder, so nothing can be written below it. The
// first three calls must bear that silently.
TEST_F(Metrics, OnlyAnInterfaceReportTellsThatItWasNotWritten) {
    *replaceFile(folder.path() / metrics::folderName, {});
    program.mainQueue->sync([] {
        SFQMTEnsureInitialized();
        SFQMTSubmit(7, Sample());
        metrics::addToCounter("key");
        EXPECT_FALSE(metrics::reportInterfaceFailure("lan0"));
    });
}

}  // namespace
