#include "platform/metrics/Metrics.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/testing/RecordedMetrics.h"

namespace {

PROTO_RECORD(Sample, (1, u64, timestamp)(2, u32, count));

struct Metrics : testing::Test {
    TemporaryFolder folder;
    VirtualEngine engine;
    Device device{engine, folder.path()};
    Program program{device, "program"};
    RecordedMetrics recorded{folder.path()};
};

TEST_F(Metrics, TheRecordsFileIsOneMessageOfEntries) {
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

TEST_F(Metrics, AnEventStaysOneLineWhateverItHolds) {
    program.mainQueue->sync([] { SFMetricsLog("event", {{"text", "a\n{}"}, {"number", NAN}}); });
    const Dictionary line{{"event", "event"}, {"fields", Dictionary{{"text", "a\n{}"}, {"number", Value()}}}};
    EXPECT_EQ(recorded.lines(metrics::eventsFile), std::vector{line});
}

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
