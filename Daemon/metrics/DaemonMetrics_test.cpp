/*
 * Checks the dashboard records of tethering and streams as whole lines, and the exact text of a
 * dump in the log.
 */
#include "Daemon/metrics/DaemonMetrics.h"

#include "Daemon/metrics/MetricsTest.h"
#include "platform/log/LogSink.h"

namespace {

using DaemonMetrics = MetricsTest;

TEST_F(DaemonMetrics, HotspotAndStreams) {
    run([] {
        // Covers the defaults: a negative duration gives -1, and missing models and success type
        // give "" and 0.
        logTetheringSuccess("Phone1,1", {}, {}, true, -0.5);
        logTetheringSuccess({}, "Tablet1,1", 2, false, 1.25);
        logTetheringFailure("Phone1,1", "Tablet1,1", statusError(-6722), 3, false);
        logConnectBackStreams({}, 10, 2);
    });
    // The list is compared as a whole, so the order of the calls and any extra key count too.
    EXPECT_EQ(
        dashboard(),
        objects({
            R"({"_cat": "HS", "_op": "TetherSuccess", "discovery": true, "targetModel": "Phone1,1", "srcModel": "",
            "duration": -1, "successType": 0})",
            R"({"_cat": "HS", "_op": "TetherSuccess", "discovery": false, "targetModel": "", "srcModel": "Tablet1,1",
            "duration": 1250, "successType": 2})",
            R"({"_cat": "HS", "_op": "TetherFailure", "discovery": false, "targetModel": "Phone1,1",
            "srcModel": "Tablet1,1", "errorCode": -6722, "errorDomain": "OSStatus", "errorType": 3})",
            R"({"_cat": "KH", "_op": "ConnectBack", "bundleID": "", "duration": 2000, "bytesTransferred": 10})",
        }));
}

TEST_F(DaemonMetrics, ADumpIsOneLogEntry) {
    const auto log = std::make_shared<MemoryLog>(LogOptions{.showsPrivate = true});
    // The log has to be published before the run, so that the dump is written to it.
    program.publish<LogSink>(log);
    run([] { logDebugClassInfo("Streams", {"one", "two"}); });
    // Stops the test here if there is no entry, as the next check reads the first one.
    ASSERT_EQ(log->entries().size(), 1u);
    EXPECT_EQ(
        log->entries()[0].text,
        "\n\n### BEGIN: Streams #########################\none\ntwo\n##### END: Streams #########################");
}

}  // namespace
