/*
 * Turns the outcome of a pairing or of an unlock attempt into a typed record for SFQMTSubmit and a
 * set of entries for the dashboard. A pairing comes as a struct: its record is filled first, and
 * the dashboard reads its values back from that record. An attempt comes as a dictionary: tables
 * pair a result's key with a record field and a dashboard key, and fillColumns walks through them.
 * Record and dashboard can have different defaults for a missing result, so the tables or their
 * loops state both. Nothing is kept between calls; intervals are measured against the wall time of
 * the current device.
 */
#include "Daemon/metrics/AutoUnlockMetrics.h"

#include "Daemon/metrics/AutoUnlockRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

namespace {

using Attempt = QMTSharingAutoUnlockAttempt;

// These two belong together: 100 is the first whole number with more than two figures. With three
// significant figures the limit would have to be 1000.
constexpr int significantFigures = 2, smallestRounded = 100;
constexpr double centimetresPerMetre = 100;
// In an unsigned field of the record this becomes 4294967295.
constexpr int unknown = -1;

// Where a result of an attempt goes in the record and on the dashboard.
template <class Field>
struct Column {
    std::string_view key;
    // A pointer to a member, so that record.*field reaches the right field and one loop can serve
    // all fields of a type.
    Field Attempt::*field;
    std::string_view dashboardKey;
};

// Missing: 0 in both.
constexpr Column<proto::u32> durations[] = {
    {SDAutoUnlockManagerMetricBluetoothKeyDeviceDiscoveryKey, &Attempt::bleKeyDiscoveryTime, "bleKeyDiscoveryTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey, &Attempt::bleProxyDiscoveryTime,
     "bleProxyDiscoveryTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothProxyConnectionKey, &Attempt::bleProxyConnectionTime,
     "bleProxyConnectionTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothKeyConnectionKey, &Attempt::bleKeyConnectionTime, "bleKeyConnectionTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothZPLKExchangeKey, &Attempt::bleZPLKInfoExchangeTime, "bleZPLKInfoXTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothKeyRequestExchangeKey, &Attempt::bleKeyRequestExchangeTime, "bleKeyReqXTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothTokenExchangeKey, &Attempt::bleAuthTokenExchangeTime, "bleAuthTokXTimeMs"},
    {SDAutoUnlockManagerMetricZPLKBringUpKey, &Attempt::zplkBringUpTime, "zplkBringUpTimeMs"},
    {SDAutoUnlockManagerMetricZPLKPeerFoundKey, &Attempt::zplkPeerDiscoveryTime, "zplkPeerDiscoveryTimeMs"},
    {SDAutoUnlockManagerMetricZPLKRangingKey, &Attempt::zplkRangingTime, "zplkRangingTimeMs"},
    {SDAutoUnlockManagerMetricDisplayWaitKey, &Attempt::displayWaitTime, "displayWaitTimeMs"},
    {SDAutoUnlockManagerMetricClamshellWaitKey, &Attempt::clamshellWaitTime, "clamshellWaitTimeMs"},
    {SDAutoUnlockManagerMetricBluetoothConfirmationKey, &Attempt::bleConfirmationTime, "bleConfTimeMs"},
    {SDAutoUnlockManagerMetricTimeKey, &Attempt::totalUnlockTime, "totalUnlockTimeMs"},
    {SDAutoUnlockManagerMetricCancelTimeKey, &Attempt::cancelTime, "cancelTime"},
};

// Missing: false in the record, unknown on the dashboard.
constexpr Column<proto::boolean> flags[] = {
    {SDAutoUnlockManagerMetricUsingProxyDeviceKey, &Attempt::usingProxy, "usingProxy"},
    {SDAutoUnlockManagerMetricSuccessKey, &Attempt::unlockSucceeded, "success"},
    {SDAutoUnlockManagerMetricWithinRangeKey, &Attempt::withinRange, "withinRange"},
    {SDAutoUnlockManagerMetricUsingToolKey, &Attempt::usingTool, "usingTool"},
};

// Missing: absent in the record, "" on the dashboard.
constexpr Column<proto::text> texts[] = {
    {SDAutoUnlockManagerMetricKeyDeviceModelKey, &Attempt::keyDeviceModel, "deviceModel"},
    {SDAutoUnlockManagerMetricProxyDeviceModelKey, &Attempt::proxyDeviceModel, "proxyModel"},
    {SDAutoUnlockManagerMetricErrorDomainKey, &Attempt::errorDomain, "errorDomain"},
};

// Missing: "" in both.
constexpr Column<proto::text> versions[] = {
    {SDAutoUnlockManagerMetricCuffinBuildVersionKey, &Attempt::cuffinBuildVersion, "cuffinBuildVersion"},
    {SDAutoUnlockManagerMetricWrivosVersionKey, &Attempt::wrivosVersion, "wrivosVersion"},
};

// For numbers the default differs from column to column, and between the record and the dashboard,
// so each row carries both. The base is an aggregate too, hence the inner braces in the rows
// below.
template <class Field>
struct NumberColumn : Column<Field> {
    int missingInRecord, missingOnDashboard;
};

// The defaults are signed although the fields are not: a missing attemptType is 4294967295 in the
// record and -1 on the dashboard.
constexpr NumberColumn<proto::u32> unsignedNumbers[] = {
    {{SDAutoUnlockManagerMetricErrorTypeKey, &Attempt::errorType, "errorType"}, 0, 0},
    {{SDAutoUnlockManagerMetricErrorCodeKey, &Attempt::errorCode, "errorCode"}, 0, 0},
    {{SDAutoUnlockManagerMetricConnectedBluetoothDevicesKey, &Attempt::bluetoothConnectedDevices, "btConnectedDevices"},
     0,
     unknown},
    {{SDAutoUnlockManagerMetricAttemptTypeKey, &Attempt::attemptType, "attemptType"}, unknown, unknown},
};

// Here -1 fits the field, so a missing cancelReason is -1 in both places. A missing lastSleepType
// is 0 in the record and only the dashboard tells it from a real 0.
constexpr NumberColumn<proto::i32> signedNumbers[] = {
    {{SDAutoUnlockManagerMetricKeyDeviceRSSIKey, &Attempt::keyBluetoothRSSI, "keyRSSI"}, 0, 0},
    {{SDAutoUnlockManagerMetricProxyDeviceRSSIKey, &Attempt::proxyBluetoothRSSI, "proxyRSSI"}, 0, 0},
    {{SDAutoUnlockManagerMetricLastSleepTypeKey, &Attempt::lastSleepType, "lastSleepType"}, 0, unknown},
    {{SDAutoUnlockManagerMetricCancelReasonKey, &Attempt::cancelReason, "cancelReason"}, unknown, unknown},
};

// A boolean, or a number that stands for one.
bool isTrue(const Value& value) { return value.to<double>().value_or(0) != 0; }

// Passes on a value in the type it came with: a flag given as the number 1 stays 1 on the
// dashboard, while isTrue makes it true in the record.
Value valueOr(const Value& value, int fallback) { return value.isNull() ? fallback : value; }

// The record takes the low 32 bits; the dashboard takes the number as it is.
template <class T>
void fillNumber(const NumberColumn<proto::Number<T>>& column, const Dictionary& results, Attempt& record,
                Dictionary& dashboard) {
    // Reading 64 bits first lets a negative number reach the cast, which then wraps it: an
    // errorCode of -2 becomes 4294967294 in its unsigned field. The dashboard still gets -2.
    record.*column.field = static_cast<T>(results.get<std::int64_t>(column.key, column.missingInRecord));
    dashboard[column.dashboardKey] = valueOr(results.at(column.key), column.missingOnDashboard);
}

// Fills every field that has a row in a table, and adds its dashboard entry to those the caller
// has already put in. A new result needs only a new row, in the table that has its type and its
// kind of default.
void fillColumns(const Dictionary& results, Attempt& record, Dictionary& dashboard) {
    for (const auto& [key, field, dashboardKey] : durations) {
        // Seconds become whole milliseconds, held within 32 bits: 1.5 gives 1500, and 1e9 gives
        // 4294967295.
        record.*field = metrics::milliseconds<std::uint32_t>(results.get(key, 0.0));
        // Read back from the record, so that both places show the same converted and limited
        // number.
        dashboard[dashboardKey] = (record.*field).value();
    }
    for (const auto& [key, field, dashboardKey] : flags) {
        // A missing flag is null, which isTrue takes for 0. The record therefore can't tell it
        // from false; the dashboard can, by its -1.
        record.*field = isTrue(results.at(key));
        dashboard[dashboardKey] = valueOr(results.at(key), unknown);
    }
    for (const auto& [key, field, dashboardKey] : texts) {
        // The conversion gives an empty optional for a missing text, and that leaves the field
        // absent. A default of "" would make it present, as it does for the versions below.
        record.*field = results.at(key).to<std::string>();
        dashboard[dashboardKey] = results.get(key, "");
    }
    for (const auto& [key, field, dashboardKey] : versions) {
        record.*field = results.get(key, "");
        dashboard[dashboardKey] = results.get(key, "");
    }
    for (const auto& column : unsignedNumbers) fillNumber(column, results, record, dashboard);
    for (const auto& column : signedNumbers) fillNumber(column, results, record, dashboard);
}

// Whole seconds. Those of up to two figures, and negative ones, stay as they are.
template <class T>
T roundedInterval(double seconds) {
    // The fraction goes before the limit is tested, so 99.9 is 99 and stays 99. For an unsigned T
    // a negative interval becomes 0 here.
    const T whole = metrics::clampTo<T>(seconds);
    // The rounding works on doubles, and clampTo brings its result back to T: 86,399 gives 86,000,
    // and 155 gives 160.
    return whole < smallestRounded ? whole : metrics::clampTo<T>(SDAutoUnlockRoundToSignificantFigures(whole));
}

// Negative when the date lies ahead of the wall time, for instance after the clock was set back.
double secondsSince(Date date) { return Device::current().engine.wallTime().secondsSince(date); }

// Without a date the answer is -1 and nothing is logged. A wake 155.5 seconds ago is cut to 155
// and then rounded to 160.
std::int64_t intervalSinceLastQuietWake(std::optional<Date> date) {
    if (!date) return unknown;
    const auto interval = roundedInterval<std::int64_t>(secondsSince(*date));
    auto_unlock_log.notice("Last quiet wake (date: %@, rounded seconds: %lld)", *date, interval);
    return interval;
}

std::int32_t intervalSinceLastWake(const Dictionary& results) {
    const auto rounded = roundedInterval<std::int32_t>(results.get(SDAutoUnlockManagerMetricTimeSinceLastWakeKey, 0.0));
    // A missing result was read as 0.0 above, so 0 has to mean unknown. A wake less than a second
    // ago is reported as -1 for the same reason. Other negative numbers pass through unchanged.
    const std::int32_t interval = rounded == 0 ? unknown : rounded;
    auto_unlock_log.notice("Rounded time since last wake %d", interval);
    return interval;
}

// Most members are copied as they are, and an optional text without a value leaves its field
// absent. Only the exchange times and the interval are converted. The fields timestamp and flags
// are not set here.
QMTSharingAutoUnlockSetup setupRecord(const SDAutoUnlockSetupResults& results) {
    QMTSharingAutoUnlockSetup record;
    record.keyDeviceModel = results.keyDeviceModel;
    record.companionDeviceModel = results.companionDeviceModel;
    // The target is unsigned and whole: 0.0125 seconds give 12, and a negative duration gives 0.
    record.keyRequestExchangeTime = metrics::milliseconds<std::uint32_t>(results.keyRequestExchangeSeconds);
    record.tokenExchangeTime = metrics::milliseconds<std::uint32_t>(results.tokenExchangeSeconds);
    record.keyDeviceLocked = results.keyDeviceLocked;
    record.setupSucceeded = results.setupSucceeded;
    record.errorType = results.errorType;
    record.errorDomain = results.errorDomain;
    record.errorCode = results.errorCode;
    record.cuffinExistedInUnlockList = results.cuffinExistedInUnlockList;
    // 0 stands for never seen. A date in the future also ends as 0, since the unsigned type can't
    // hold a negative interval. 3725 seconds become 3700.
    record.timeIntervalSinceLastCuffin =
        results.cuffinLastSeen ? roundedInterval<std::uint64_t>(secondsSince(*results.cuffinLastSeen)) : 0;
    record.upsell = results.upsell;
    record.responseTimeout = results.responseTimeout;
    record.responseTimeoutFromServer = results.responseTimeoutFromServer;
    record.messageTimeout = results.messageTimeout;
    record.messageTimeoutFromServer = results.messageTimeoutFromServer;
    record.setupRetry = results.setupRetry;
    record.vantorOldLTKSyncStatus = results.vantorOldLTKSyncStatus;
    record.vantorNewLTKSyncStatus = results.vantorNewLTKSyncStatus;
    record.cuffinOldLTKSyncStatus = results.cuffinOldLTKSyncStatus;
    record.cuffinNewLTKSyncStatus = results.cuffinNewLTKSyncStatus;
    record.cuffinBuildVersion = results.cuffinBuildVersion;
    record.wrivosVersion = results.wrivosVersion;
    record.receivedSetupACK = results.receivedSetupACK;
    record.receivedTokenACK = results.receivedTokenACK;
    return record;
}

}  // namespace

// The conversions happen once, in setupRecord. The dashboard entries are taken from the finished
// record, so the two can't differ in a number; a text that is absent from the record reads as ""
// there.
void SDAutoUnlockLogSetupResults(const SDAutoUnlockSetupResults& results) {
    auto_unlock_log.notice("Submitting QMT metric for set up");
    const QMTSharingAutoUnlockSetup record = setupRecord(results);
    auto_unlock_log.notice("Setup Metric %@", record);
    SFQMTSubmit(metricID::autoUnlockSetup, record);

    // Several fields go by another name here, such as tokenXTimeMs for tokenExchangeTime. Nothing
    // ties this list to the record, so a new field has to be added in both places.
    SFDashboardLogJSON({
        {"_cat", "AutoUnlock"},
        {"_op", "SetupResult"},
        {"deviceModel", record.keyDeviceModel.value()},
        {"companionModel", record.companionDeviceModel.value()},
        {"deviceLocked", record.keyDeviceLocked.value()},
        {"keyRequestXTimeMs", record.keyRequestExchangeTime.value()},
        {"tokenXTimeMs", record.tokenExchangeTime.value()},
        {"success", record.setupSucceeded.value()},
        {"errorType", record.errorType.value()},
        {"errorDomain", record.errorDomain.value()},
        {"errorCode", record.errorCode.value()},
        {"cuffinExistedInUnlockList", record.cuffinExistedInUnlockList.value()},
        {"timeIntervalSinceLastCuffin", record.timeIntervalSinceLastCuffin.value()},
        {"upsell", record.upsell.value()},
        {"responseTimeout", record.responseTimeout.value()},
        {"responseServer", record.responseTimeoutFromServer.value()},
        {"messageTimeout", record.messageTimeout.value()},
        {"messageServer", record.messageTimeoutFromServer.value()},
        {"setupRetry", record.setupRetry.value()},
        {"vantorOldLTKSyncStatus", record.vantorOldLTKSyncStatus.value()},
        {"vantorNewLTKSyncStatus", record.vantorNewLTKSyncStatus.value()},
        {"cuffinOldLTKSyncStatus", record.cuffinOldLTKSyncStatus.value()},
        {"cuffinNewLTKSyncStatus", record.cuffinNewLTKSyncStatus.value()},
        {"cuffinBuildVersion", record.cuffinBuildVersion.value()},
        {"wrivosVersion", record.wrivosVersion.value()},
        {"receivedSetupACK", record.receivedSetupACK.value()},
        {"receivedTokenACK", record.receivedTokenACK.value()},
    });
}

// Fields that need a calculation of their own, or have no result to read, are set by hand;
// fillColumns does the rest from the tables.
void SDAutoUnlockLogAttemptResults(const Dictionary& results, std::optional<Date> lastQuietWake) {
    // This has to come before the intervals are worked out, as those functions write to the log.
    // The key may hold true or any number but 0.
    if (isTrue(results.at(SDAutoUnlockBypassMetricLogKey))) {
        auto_unlock_log.notice("Logging AutoUnlock attempt results bypassed.");
        return;
    }

    Attempt record;
    // Metres become whole centimetres, and the fraction is cut, not rounded: 0.57 * 100 is just
    // under 57 in a double and gives 56. A missing distance gives 0.
    record.distance =
        metrics::clampTo<std::uint32_t>(results.get(SDAutoUnlockManagerMetricDistanceKey, 0.0) * centimetresPerMetre);
    record.timeIntervalSinceLastQuietWake = intervalSinceLastQuietWake(lastQuietWake);
    record.timeIntervalSinceLastWake = intervalSinceLastWake(results);
    // No result is read for these two. Setting them to false makes the fields present in the
    // record.
    record.clamshellClosed = false;
    record.externalDisplay = false;
    // These keys must stay distinct from the dashboard keys in the tables, because fillColumns
    // assigns by key and would replace an entry of the same name.
    Dictionary dashboard{
        {"_cat", "AutoUnlock"},
        {"_op", "AttemptResult"},
        {"distanceCm", record.distance.value()},
        {"lastQuietWake", record.timeIntervalSinceLastQuietWake.value()},
        {"lastWake", record.timeIntervalSinceLastWake.value()},
        {"clamshellClosed", false},
        {"externalDisplay", false},
    };
    fillColumns(results, record, dashboard);

    auto_unlock_log.notice("Submitting QMT metric for attempt");
    auto_unlock_log.notice("Attempt Metric Results %@", record);
    SFQMTSubmit(metricID::autoUnlockAttempt, record);
    SFDashboardLogJSON(dashboard);
}

// For 3725 the logarithm is about 3.57, rounded up to 4 figures, of which 2 are too many. The
// scale is then 100, 37.25 rounds to 37, and the result is 3700.
double SDAutoUnlockRoundToSignificantFigures(double number) {
    // The logarithm of 0 is minus infinity, from which no scale can be made.
    if (number == 0) return 0;
    // Only whole powers of ten are exact in a double: going by 0.00001 would leave 3699999.9999999995.
    const double figuresTooMany = std::ceil(std::log10(std::abs(number))) - significantFigures;
    // The exponent is made positive, so the scale is a whole power of ten, and its sign decides
    // below whether to divide or multiply first. For 0.256 it is -2: 25.6 rounds to 26, and 26 /
    // 100 gives 0.26.
    const double scale = std::pow(10, std::abs(figuresTooMany));
    return figuresTooMany > 0 ? std::round(number / scale) * scale : std::round(number * scale) / scale;
}
