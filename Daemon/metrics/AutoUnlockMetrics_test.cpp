/*
 * Calls the auto-unlock loggers inside the run of MetricsTest, then compares the submitted records
 * and the dashboard lines with expected JSON. The tests for pairings compare whole records or one
 * column, those for attempts mostly a choice of keys. Together they pin down where the record and
 * the dashboard differ: names, defaults, and the handling of negative or very large numbers.
 */
#include "Daemon/metrics/AutoUnlockMetrics.h"

#include "Daemon/metrics/AutoUnlockRecords.h"
#include "Daemon/metrics/MetricsTest.h"

namespace {

struct AutoUnlockMetrics : MetricsTest {
    // The identifiers are written as numbers, not taken from metricID, so a changed constant there
    // makes these tests fail.
    Lines setups() const { return records<QMTSharingAutoUnlockSetup>(0x400050); }
    Lines attempts() const { return records<QMTSharingAutoUnlockAttempt>(0x400051); }

    // Checks just the keys named in expected; further keys in actual go unnoticed, which is why
    // some tests also compare the size. A null in expected matches a field that is absent.
    static void expectHolds(const Dictionary& actual, std::string_view expected) {
        for (const auto& [key, value] : object(expected)) EXPECT_EQ(actual.at(key), value) << key;
    }
};

TEST(SDAutoUnlockRoundToSignificantFigures, IsExactAtEverySize) {
    // The pairs cover zero, both sides of 100, halves in both directions, a fraction below 1, and
    // a number close to the top of 32 signed bits.
    const std::pair<double, double> cases[] = {
        {0, 0},
        {7, 7},
        {99, 99},
        {100, 100},
        {149, 150},
        {155, 160},
        {-155, -160},
        {999, 1000},
        {0.256, 0.26},
        {1'000'001, 1'000'000},
        {3'700'000, 3'700'000},
        {1'949'999'999, 1'900'000'000},
    };
    for (const auto& [number, rounded] : cases)
        EXPECT_EQ(SDAutoUnlockRoundToSignificantFigures(number), rounded) << number;
}

// Neighbours of one type get different values where they can, such as 45 and 30 for the timeouts
// and 1, -1, 2, 3 for the sync states, so that two swapped fields show up.
TEST_F(AutoUnlockMetrics, EachResultOfASetupLandsInItsOwnField) {
    run([] {
        SDAutoUnlockLogSetupResults({.keyDeviceModel = "Watch1,1",
                                     .keyDeviceLocked = true,
                                     .keyRequestExchangeSeconds = 0.0125,
                                     .tokenExchangeSeconds = -0.5,
                                     .errorType = 2,
                                     .errorCode = 150,
                                     .cuffinExistedInUnlockList = true,
                                     .responseTimeout = 45,
                                     .responseTimeoutFromServer = true,
                                     .messageTimeout = 30,
                                     .setupRetry = true,
                                     .vantorOldLTKSyncStatus = 1,
                                     .vantorNewLTKSyncStatus = -1,
                                     .cuffinOldLTKSyncStatus = 2,
                                     .cuffinNewLTKSyncStatus = 3,
                                     .cuffinBuildVersion = "B1",
                                     .wrivosVersion = "5.0",
                                     .receivedSetupACK = true});
    });
    // The fields that have the same name and the same value in the record and on the dashboard.
    const Dictionary common = object(R"({"errorType": 2, "errorCode": 150, "cuffinExistedInUnlockList": true,
        "timeIntervalSinceLastCuffin": 0, "upsell": false, "responseTimeout": 45, "messageTimeout": 30,
        "setupRetry": true, "vantorOldLTKSyncStatus": 1, "vantorNewLTKSyncStatus": -1, "cuffinOldLTKSyncStatus": 2,
        "cuffinNewLTKSyncStatus": 3, "cuffinBuildVersion": "B1", "wrivosVersion": "5.0", "receivedSetupACK": true,
        "receivedTokenACK": false})");
    // 12.5 ms are cut to 12, and the negative exchange time becomes 0. The companion model and the
    // error domain were not given, so the record must lack them.
    Dictionary record = object(R"({"keyDeviceModel": "Watch1,1", "keyRequestExchangeTime": 12, "tokenExchangeTime": 0,
        "keyDeviceLocked": true, "setupSucceeded": false, "responseTimeoutFromServer": true,
        "messageTimeoutFromServer": false})");
    // Here the two missing texts have to be present as "".
    Dictionary line = object(R"({"_cat": "AutoUnlock", "_op": "SetupResult", "deviceModel": "Watch1,1",
        "companionModel": "", "deviceLocked": true, "keyRequestXTimeMs": 12, "tokenXTimeMs": 0, "success": false,
        "errorDomain": "", "responseServer": true, "messageServer": false})");
    record.merge(common);
    line.merge(common);
    // Whole lines are compared, so a field too many fails as well as one too few.
    EXPECT_EQ(setups(), Lines{record});
    EXPECT_EQ(dashboard(), Lines{line});
}

TEST_F(AutoUnlockMetrics, TheTimeSinceTheWatchWasSeenIsRounded) {
    run([this] {
        // The last one lies five seconds in the future and must give 0, not a huge unsigned
        // number. 86,399 shows rounding down across the thousands, to 86,000.
        for (const double secondsAgo : {3725, 86'399, 3'700'000, -5}) {
            SDAutoUnlockLogSetupResults({.cuffinLastSeen = now().plusSeconds(-secondsAgo)});
        }
    });
    const Array rounded{3700, 86'000, 3'700'000, 0};
    EXPECT_EQ(column(setups(), "timeIntervalSinceLastCuffin"), rounded);
    EXPECT_EQ(column(dashboard(), "timeIntervalSinceLastCuffin"), rounded);
}

TEST_F(AutoUnlockMetrics, RecordAndDashboardHaveTheirOwnDefaultsForAnAttempt) {
    run([] { SDAutoUnlockLogAttemptResults({}); });

    const Dictionary record = attempts().at(0), line = dashboard().at(0);
    // The record declares 39 fields. Five stay absent: timestamp, flags and the three texts
    // without a default.
    EXPECT_EQ(record.size(), 34u);
    expectHolds(record, R"({"timestamp": null, "flags": null, "keyDeviceModel": null, "proxyDeviceModel": null,
        "errorDomain": null, "cuffinBuildVersion": "", "usingProxy": false, "bluetoothConnectedDevices": 0,
        "lastSleepType": 0, "timeIntervalSinceLastWake": -1, "timeIntervalSinceLastQuietWake": -1, "cancelReason": -1,
        "attemptType": 4294967295})");
    // Seven entries set by hand and 32 from the tables: 15 durations, 4 flags, 3 texts, 2 versions
    // and 8 numbers.
    EXPECT_EQ(line.size(), 39u);
    expectHolds(line, R"({"_cat": "AutoUnlock", "_op": "AttemptResult", "deviceModel": "", "usingProxy": -1,
        "success": -1, "withinRange": -1, "usingTool": -1, "btConnectedDevices": -1, "lastWake": -1,
        "lastSleepType": -1, "lastQuietWake": -1, "cancelReason": -1, "attemptType": -1, "errorCode": 0})");
}

TEST_F(AutoUnlockMetrics, AnAttemptIsConvertedAndRounded) {
    run([this] {
        // The proxy flag is given as 1, not true, and the error code is negative, to show that the
        // dashboard keeps what the record converts.
        SDAutoUnlockLogAttemptResults(
            {
                {SDAutoUnlockManagerMetricKeyDeviceModelKey, "Watch1,1"},
                {SDAutoUnlockManagerMetricSuccessKey, true},
                {SDAutoUnlockManagerMetricUsingProxyDeviceKey, 1},
                {SDAutoUnlockManagerMetricTimeKey, 1.5},
                {SDAutoUnlockManagerMetricCancelTimeKey, 1e9},
                {SDAutoUnlockManagerMetricDistanceKey, 0.57},
                {SDAutoUnlockManagerMetricErrorCodeKey, -2},
                {SDAutoUnlockManagerMetricKeyDeviceRSSIKey, -60},
                {SDAutoUnlockManagerMetricTimeSinceLastWakeKey, 86'399},
            },
            now().plusSeconds(-155.5));
        // A negative time since the last wake is neither rounded nor replaced by -1.
        SDAutoUnlockLogAttemptResults({{SDAutoUnlockManagerMetricTimeSinceLastWakeKey, -155}});
    });
    // 1e9 seconds exceed 32 bits in milliseconds and stop at the largest number. The quiet wake
    // 155.5 seconds ago gives 155, then 160.
    expectHolds(attempts().at(0), R"({"keyDeviceModel": "Watch1,1", "unlockSucceeded": true, "usingProxy": true,
        "totalUnlockTime": 1500, "cancelTime": 4294967295, "distance": 56, "errorCode": 4294967294,
        "keyBluetoothRSSI": -60, "timeIntervalSinceLastWake": 86000, "timeIntervalSinceLastQuietWake": 160})");
    expectHolds(dashboard().at(0), R"({"deviceModel": "Watch1,1", "success": true, "usingProxy": 1,
        "totalUnlockTimeMs": 1500, "distanceCm": 56, "errorCode": -2, "keyRSSI": -60, "lastWake": 86000,
        "lastQuietWake": 160})");
    expectHolds(attempts().at(1), R"({"timeIntervalSinceLastWake": -155})");
}

TEST_F(AutoUnlockMetrics, ABypassedAttemptLeavesNoTrace) {
    // The key is spelled out, so the test also holds its text fixed.
    run([] { SDAutoUnlockLogAttemptResults({{"SDAutoUnlockBypassMetricLog", true}}); });
    EXPECT_EQ(attempts(), Lines{});
    EXPECT_EQ(dashboard(), Lines{});
}

}  // namespace
