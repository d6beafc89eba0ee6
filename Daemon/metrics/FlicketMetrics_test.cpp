/*
 * Runs each logger on the main queue of a simulated daemon, then compares what reached the
 * recorded outputs: submitted records, aggregates (counters and distributions), dashboard lines,
 * and the power and interface files. One call often feeds several outputs, each with its own units
 * and its own treatment of missing or extreme values, so a test checks the same input in more than
 * one of them. The run has to come before the reads, and the expected lists fix the order of the
 * lines as well as their content.
 */
#include "Daemon/metrics/FlicketMetrics.h"

#include <cmath>

#include "Daemon/metrics/FlicketRecords.h"
#include "Daemon/metrics/MetricsTest.h"

namespace {

using FlicketMetrics = MetricsTest;

// Builds the aggregate line of a counter. The key is given without the common prefix, so a changed
// prefix in the header makes these tests fail.
Dictionary counter(const std::string& key, int amount = 1) {
    return {{"counter", "com.velmar.flicket." + key}, {"amount", amount}};
}

// Like counter, but for a distribution, whose line holds a floating-point value instead of an
// amount.
Dictionary pushed(const std::string& key, double value) {
    return {{"distribution", "com.velmar.flicket." + key}, {"value", value}};
}

// Pins the wire form of a record byte by byte, where the other tests compare decoded fields.
TEST_F(FlicketMetrics, FailedTransfer) {
    run([] { logFileTransferFailed({}, "Watch0,0", TransferSide::sender, posixError(posix::timedOut), false); });

    const auto entry = recorded.entries().at(0);
    // 4194355 is 0x400033, the identifier of the transfer result.
    EXPECT_EQ(entry.identifier, 4194355u);
    EXPECT_EQ(entry.recordClass.value(), "QMTSharingFlicketTransferResult");
    // Each tag is the field number times 8 plus the wire type: 10 01 is field 2 (sender) true, 18
    // 00 is field 3 (success) false, 2a 08 opens the 8 bytes of the model, 38 3c is error code 60,
    // 42 05 opens the 5 bytes of the domain, and 48 00 is legacy false. Fields 4 and 6 are absent
    // because a failure has no rate and no bundle identifier was given. False values are still
    // written.
    EXPECT_EQ(toHex(entry.record.value()),
              "100118002a08" + toHex(asBytes("Watch0,0")) + "383c4205" + toHex(asBytes("POSIX")) + "4800");
    // The time travels beside the record in milliseconds; the record's own timestamp field stays
    // unset, as the bytes above show.
    EXPECT_EQ(entry.timeMs, static_cast<std::uint64_t>(now().since1970 * 1000));
    // A failure counts twice: once for the side, and once under a key made of the error's domain
    // and code.
    EXPECT_EQ(aggregates(), (Lines{counter("transfer.sender.failed"), counter("transfer.sender.error.POSIX.60")}));
    EXPECT_EQ(dashboard(), objects({R"({"_cat": "FK", "_op": "TransferResult", "sender": 1, "success": false,
        "model": "Watch0,0", "bundleID": "", "legacy": false, "errorCode": 60, "errorDomain": "POSIX"})"}));
}

TEST_F(FlicketMetrics, FailedTransferWithoutAnError) {
    run([] { logFileTransferFailed({}, {}, TransferSide::receiver, Error(), true); });
    // An empty error has no domain to build a key from, so only the general failure counter moves.
    EXPECT_EQ(aggregates(), Lines{counter("transfer.receiver.failed")});
    // The record still carries code 0 and an empty domain, so a failure without an error has the
    // same fields as one with an error.
    EXPECT_EQ(records<QMTSharingFlicketTransferResult>(0x400033),
              objects({R"({"sender": false, "success": false, "legacy": true, "errorCode": 0, "errorDomain": ""})"}));
}

// The four rates cover a fraction, infinity, a negative number and NaN, which are the cases where
// converting a double to an unsigned integer needs care.
TEST_F(FlicketMetrics, SuccessfulTransfersNameOnlyOurOwnAppsAndPushOnlyRealRates) {
    run([] {
        logFileTransferSucceeded("com.velmar.files", "Phone1,1", TransferSide::sender, false, 1500.9);
        logFileTransferSucceeded("com.example.app", {}, TransferSide::sender, false, INFINITY);
        logFileTransferSucceeded({}, {}, TransferSide::receiver, false, -1);
        logFileTransferSucceeded({}, {}, TransferSide::receiver, false, NAN);
    });
    // Only the finite, positive rate of 1500.9 is pushed, and it keeps its fraction. The foreign
    // app is counted as 3rd-party, and the two calls without a bundle identifier add no name
    // counter.
    EXPECT_EQ(aggregates(), (Lines{counter("transfer.sender.succeeded"), pushed("transfer.throughput", 1500.9),
                                   counter("transfer.sender.id.com.velmar.files"), counter("transfer.sender.succeeded"),
                                   counter("transfer.sender.id.3rd-party"), counter("transfer.receiver.succeeded"),
                                   counter("transfer.receiver.succeeded")}));
    // The record's rate is a whole number: 1500.9 is cut to 1500, infinity saturates at the
    // largest 64-bit value, and -1 and NaN become 0.
    EXPECT_EQ(column(records<QMTSharingFlicketTransferResult>(0x400033), "bytesPerSec"),
              (Array{1500, UINT64_MAX, 0, 0}));
    EXPECT_EQ(dashboard().at(0), object(R"({"_cat": "FK", "_op": "TransferResult", "sender": 1, "success": true,
        "model": "Phone1,1", "bundleID": "com.velmar.files", "legacy": false, "bytesPerSec": 1500})"));
}

// Uses many peers because the dashboard takes a random sample, whose size can only be checked
// within bounds.
TEST_F(FlicketMetrics, EveryPeerIsRecordedAndAboutOneInTenIsOnTheDashboard) {
    constexpr std::size_t peers = 400;
    run([] {
        for (std::size_t count = 0; count < peers; ++count) {
            logFlicketPeerDiscoveredInfo({.sessionID = "s",
                                          .browserID = "b",
                                          .verifiable = true,
                                          .zplkVersion = 7,
                                          .platform = 8,
                                          .rssi = -60,
                                          .bluetoothSeconds = -0.004,
                                          .serviceSeconds = 2,
                                          .txtRecordSeconds = 3,
                                          .resolveSeconds = 4,
                                          .tcpSeconds = 5,
                                          .tlsSeconds = 6,
                                          .identityQuerySeconds = 7,
                                          .totalSeconds = 1e12});
        }
    });
    const Lines submitted = records<QMTSharingFlicketPeerDiscoveredInfo>(0x400030), sampled = dashboard();
    ASSERT_EQ(submitted.size(), peers);
    // The -0.004 seconds become -4 milliseconds, which the unsigned field holds as 4294967296 - 4
    // = 4294967292. The 1e12 seconds would be 1e15 milliseconds and are clamped to 2147483647, the
    // largest signed 32-bit value.
    EXPECT_EQ(submitted[0], object(R"({"sessionID": "s", "browserID": "b", "bluetoothDiscovery": 4294967292,
        "hallonetDiscovery": 2000, "hallonetTXTRecordDiscovery": 3000, "hallonetResolveComplete": 4000,
        "tcpConnectionComplete": 5000, "tlsHandshakeComplete": 6000, "identityQueryComplete": 7000,
        "totalDiscovery": 2147483647, "verifiableIdentity": true, "rssi": -60, "zplkVersion": 7, "platform": 8})"));
    // One in ten of 400 is 40 on average with a standard deviation of 6, so these bounds lie about
    // five deviations or more away and chance will hardly ever break them.
    ASSERT_TRUE(sampled.size() > 10 && sampled.size() < 80) << sampled.size();
    // The same durations stay signed here, so the first is -4 and not a wrapped number.
    EXPECT_EQ(sampled[0], object(R"({"_cat": "FK", "_op": "PeerDiscoveryInfo", "sid": "s", "browserID": "b",
        "modelName": "", "btDiscoveryMs": -4, "hallonetDiscoveryMs": 2000, "hallonetTXTDiscoveryMs": 3000,
        "hallonetResolveMs": 4000, "tcpConnMs": 5000, "tlsHandMs": 6000, "idQueryMs": 7000,
        "totalDiscoveryMs": 2147483647, "verifiableID": true, "zplkVersion": 7, "platform": 8, "rssi": -60})"));
}

// Leaves firstDiscoverySeconds at its default of -1 to show how a session that reports no first
// discovery comes out in each output.
TEST_F(FlicketMetrics, BrowseSession) {
    run([] {
        logFlicketSessionInfo({.sessionID = "s",
                               .browserID = "b",
                               .startMs = 9,
                               .maxPeers = 4,
                               .totalPeers = 5,
                               .transfersStarted = 3,
                               .transfersCompleted = 1,
                               .durationSeconds = 1.5,
                               .discoverabilityLevel = 2});
    });
    // The -1 second becomes -1000 milliseconds, stored unsigned as 4294967296 - 1000 = 4294966296.
    // A reader of the records must take that value as no discovery.
    EXPECT_EQ(records<QMTSharingFlicketSessionInfo>(0x400031), objects({R"({"sessionID": "s", "browserID": "b",
        "legacyMode": false, "startTimestamp": 9, "firstDiscovery": 4294966296, "sessionDuration": 1500,
        "totalPeersDiscovered": 5, "maxPeersDiscovered": 4, "transfersInitiated": 3, "transfersCompleted": 1})"}));
    // Durations are in seconds here, unlike the record's milliseconds, and the discoverability
    // level is present, which the record has no field for.
    EXPECT_EQ(dashboard(), objects({R"({"_cat": "FK", "_op": "SessionInfo", "sid": "s", "browserID": "b", "bid": "",
        "start": 9, "duration": 1.5, "firstDiscovery": -1.0, "totalPeers": 5, "maxPeers": 4, "transfersCount": 3,
        "transfersCompletedCount": 1, "legacy": false, "discoveryLevel": 2})"}));
    // The -1 is pushed into the distribution too, so it is not filtered as an unusable throughput
    // is.
    EXPECT_EQ(aggregates(), (Lines{pushed("discovery.timetofirst", -1), pushed("discovery.maxservices", 4),
                                   pushed("discovery.level", 2)}));
}

TEST_F(FlicketMetrics, SmallEvents) {
    run([] {
        logShareSheetActivityType("s", {});
        logTimeSpentInFlicket(5e6);
        logFilesTransferredCount(TransferSide::receiver, 3);
    });
    // A missing activity type is spelled out on the dashboard instead of being left empty. The 5e6
    // seconds give 5000000000 milliseconds, which is more than 32 bits can hold.
    EXPECT_EQ(dashboard(),
              objects({R"({"_cat": "FK", "_op": "ActivityType", "sid": "s", "activityType": "No user action"})",
                       R"({"_cat": "FK", "_op": "TimeSpent", "time": 5000000000})",
                       R"({"_cat": "FK", "_op": "TransferredCount", "sender": 0, "count": 3})"}));
    // The record simply lacks the activity type; the dashboard's wording does not reach it.
    EXPECT_EQ(records<QMTSharingSheetActivityType>(0x400032), objects({R"({"sessionID": "s"})"}));
    // The number of files is the counter's amount, so three files make one line and not three.
    EXPECT_EQ(aggregates(), Lines{counter("transfer.numberoffiles", 3)});
}

TEST_F(FlicketMetrics, OnlyReadableFilesOfCoreTypesAreCounted) {
    const TemporaryFolder files;
    for (const char* name : {"a.pass", "b.jpg"}) *replaceFile(files.path() / name, {});
    // The first path does not exist and the second has a type that is not counted, so only the
    // JPEG leaves a counter.
    run([&] { logFileTransferTypes({files.path() / "missing.png", files.path() / "a.pass", files.path() / "b.jpg"}); });
    EXPECT_EQ(aggregates(), Lines{counter("transfer.type.image.jpeg")});
}

TEST_F(FlicketMetrics, PowerEventsLeaveOutWhatIsNotGiven) {
    run([] {
        logFlicketPowerEvent(kSDPowerEventHallonetAdvertise, kSDPowerStateStart, "com.velmar.files", 42);
        logFlicketPowerEvent({}, {}, {}, 0);
    });
    // Process 0 is dropped like a missing text, yet the event itself is still written with empty
    // fields.
    EXPECT_EQ(recorded.lines(metrics::powerFile), objects({R"({"client": 21, "name": "Flicket", "fields":
                           {"Subevent": "HallonetAdvertise", "State": "Start", "id": "com.velmar.files", "pid": 42}})",
                                                           R"({"client": 21, "name": "Flicket", "fields": {}})"}));
}

TEST_F(FlicketMetrics, AFailureNamesTheInterfaceInUse) {
    run([] {
        logFlicketInterfaceFailure(false);
        logFlicketInterfaceFailure(true);
    });
    // Disabling the link changes the reported interface from zplk0 to lan0.
    EXPECT_EQ(column(recorded.lines(metrics::interfaceFailuresFile), "interface"), (Array{"zplk0", "lan0"}));
}

}  // namespace
