/*
 * Reports transfers, discovered peers, sessions and related events, each to one or more places:
 * counters and distributions, the dashboard, typed records through SFQMTSubmit, and the power log.
 * Dashboard entries pass through logToDashboard, which adds what they have in common. A finished
 * transfer goes through reportTransferResult, whether it succeeded or failed. Record and dashboard
 * often differ in form: an absent text stays absent in the record and becomes "" on the dashboard.
 * No state is kept between calls.
 */
#include "Daemon/metrics/FlicketMetrics.h"

#include "Daemon/metrics/FlicketRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "platform/filetypes/Types.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

namespace {

constexpr unsigned peersPerDashboardRecord = 10;

// Callers pass just their own fields; the category and the operation are added here. The
// dictionary is taken by value, so the caller's copy stays as it was.
void logToDashboard(std::string_view operation, Dictionary entries) {
    entries.merge({{"_cat", "FK"}, {"_op", operation}});
    SFDashboardLogJSON(entries);
}

void countUnder(std::string_view prefix, const std::string& rest) { metrics::addToCounter(std::string(prefix) + rest); }

// The dashboard has the side as a number, not as a boolean.
unsigned senderNumber(TransferSide side) { return side == TransferSide::sender ? 1 : 0; }

// Signed, so that a negative duration shows as such on the dashboard; in a record it becomes a large number.
std::int32_t milliseconds(double seconds) { return metrics::milliseconds<std::int32_t>(seconds); }

// Completes the record and the dashboard entries of either outcome with what both have, and reports them.
void reportTransferResult(QMTSharingFlicketTransferResult record, Dictionary entries,
                          const std::optional<std::string>& bundleID, const std::optional<std::string>& model,
                          TransferSide side, bool legacy) {
    // The caller must have set record.success, and what is particular to its outcome, before the
    // call, as success is read here. The record is a copy, so the fields set below don't reach the
    // caller.
    entries.merge({{"sender", senderNumber(side)},
                   {"success", record.success.value()},
                   {"model", model.value_or("")},
                   {"bundleID", bundleID.value_or("")},
                   {"legacy", legacy}});
    logToDashboard("TransferResult", std::move(entries));

    record.sender = side == TransferSide::sender;
    // Assigned as an optional: without a model the field is absent in the record, while the
    // dashboard got "" above.
    record.model = model;
    record.bundleID = bundleID;
    record.legacy = legacy;
    SFQMTSubmit(metricID::flicketTransferResult, record);
}

// The durations are whole milliseconds with a sign, so -0.5 seconds show as -500.
Dictionary dashboardEntries(const FlicketPeerDiscoveredInfo& peer) {
    return {
        {"sid", peer.sessionID.value_or("")},
        {"browserID", peer.browserID.value_or("")},
        {"modelName", peer.modelName.value_or("")},
        {"btDiscoveryMs", milliseconds(peer.bluetoothSeconds)},
        {"hallonetDiscoveryMs", milliseconds(peer.serviceSeconds)},
        {"hallonetTXTDiscoveryMs", milliseconds(peer.txtRecordSeconds)},
        {"hallonetResolveMs", milliseconds(peer.resolveSeconds)},
        {"tcpConnMs", milliseconds(peer.tcpSeconds)},
        {"tlsHandMs", milliseconds(peer.tlsSeconds)},
        {"idQueryMs", milliseconds(peer.identityQuerySeconds)},
        {"totalDiscoveryMs", milliseconds(peer.totalSeconds)},
        {"verifiableID", peer.verifiable},
        {"zplkVersion", peer.zplkVersion},
        {"platform", peer.platform},
        {"rssi", peer.rssi},
    };
}

// Durations stay in seconds here, unlike in the record of the same session: 1.5 is sent as 1.5 to
// the dashboard and as 1500 in the record.
Dictionary dashboardEntries(const FlicketSessionInfo& session) {
    return {
        {"sid", session.sessionID.value_or("")},
        {"browserID", session.browserID.value_or("")},
        {"bid", session.bundleID.value_or("")},
        {"start", session.startMs},
        {"duration", session.durationSeconds},
        {"firstDiscovery", session.firstDiscoverySeconds},
        {"totalPeers", session.totalPeers},
        {"maxPeers", session.maxPeers},
        {"transfersCount", session.transfersStarted},
        {"transfersCompletedCount", session.transfersCompleted},
        {"legacy", session.legacy},
        {"discoveryLevel", session.discoverabilityLevel},
    };
}

}  // namespace

void logFileTransferSucceeded(const std::optional<std::string>& bundleID, const std::optional<std::string>& model,
                              TransferSide side, bool legacy, double bytesPerSecond) {
    metrics::addToCounter(side == TransferSide::sender ? kSDSenderSucceeded : kSDReceiverSucceeded);
    // A speed of 0 or less is kept out of the distribution, where it would pull the figures down.
    // The record and the dashboard get it all the same.
    if (bytesPerSecond > 0) metrics::pushToDistribution(kSDTransferThroughput, bytesPerSecond);
    if (bundleID) {
        // Only identifiers with the known prefix get a counter of their own. All others share one,
        // which keeps the number of counters from growing with each app.
        countUnder(kSDSenderBundleIDPrefix, bundleID->starts_with(kSDVelmarBundleIDPrefix) ? *bundleID : "3rd-party");
    }

    QMTSharingFlicketTransferResult record;
    record.success = true;
    // The fraction is cut and a negative speed becomes 0. The dashboard entry below reads the
    // field back, so both have the same number.
    record.bytesPerSec = metrics::clampTo<std::uint64_t>(bytesPerSecond);
    reportTransferResult(record, {{"bytesPerSec", record.bytesPerSec.value()}}, bundleID, model, side, legacy);
}

void logFileTransferFailed(const std::optional<std::string>& bundleID, const std::optional<std::string>& model,
                           TransferSide side, const Error& error, bool legacy) {
    const bool isSender = side == TransferSide::sender;
    metrics::addToCounter(isSender ? kSDSenderFailed : kSDReceiverFailed);
    // Without an error only the general failure counter above goes up. The record and the
    // dashboard are still sent, with whatever code and domain the empty error holds.
    if (error) {
        // Each pair of domain and code has its own counter: OSStatus with -6722 counts under the
        // prefix followed by "OSStatus.-6722".
        countUnder(isSender ? kSDSenderErrorPrefix : kSDReceiverErrorPrefix,
                   error.domain + "." + std::to_string(error.code));
    }

    QMTSharingFlicketTransferResult record;
    record.success = false;
    // Narrowed to 32 bits for the record, and the dashboard takes the code from there, while the
    // counter above has the full one.
    record.errorCode = static_cast<std::int32_t>(error.code);
    record.errorDomain = error.domain;
    reportTransferResult(record, {{"errorCode", record.errorCode.value()}, {"errorDomain", error.domain}}, bundleID,
                         model, side, legacy);
}

void logFilesTransferredCount(TransferSide side, std::int32_t count) {
    // Adds the number of files, not 1, so a transfer of five files raises the counter by five.
    metrics::addToCounter(kSDTransferNumberOfFiles, count);
    logToDashboard("TransferredCount", {{"sender", senderNumber(side)}, {"count", count}});
}

void logFileTransferTypes(const std::vector<Path>& files) {
    // A file whose type can't be read is logged and passed over, and the rest are still counted.
    // Files of the same type each add one.
    for (const Path& file : files) {
        const auto type = types::ofFile(file);
        if (!type) {
            flicket_log.error("Reading the property %@", type.error());
        } else if (SFIsCoreType(*type)) {
            // Other types are left out without a log entry, so the counts can add up to less than
            // the number of files.
            countUnder(kSDTransferTypePrefix, *type);
        }
    }
}

void logTimeSpentInFlicket(double seconds) {
    logToDashboard("TimeSpent", {{"time", metrics::milliseconds<std::int64_t>(seconds)}});
}

void logFlicketPeerDiscoveredInfo(const FlicketPeerDiscoveredInfo& peer) {
    // On average one peer in ten reaches the dashboard. The draw is made anew for each call, so
    // peers of one session may be reported in part. The record below is submitted for every peer.
    if (Device::current().random.below(peersPerDashboardRecord) == 0) {
        logToDashboard("PeerDiscoveryInfo", dashboardEntries(peer));
    }

    QMTSharingFlicketPeerDiscoveredInfo record;
    record.sessionID = peer.sessionID;
    record.browserID = peer.browserID;
    record.modelName = peer.modelName;
    record.bluetoothDiscovery = milliseconds(peer.bluetoothSeconds);
    record.hallonetDiscovery = milliseconds(peer.serviceSeconds);
    record.hallonetTXTRecordDiscovery = milliseconds(peer.txtRecordSeconds);
    record.hallonetResolveComplete = milliseconds(peer.resolveSeconds);
    record.tcpConnectionComplete = milliseconds(peer.tcpSeconds);
    record.tlsHandshakeComplete = milliseconds(peer.tlsSeconds);
    record.identityQueryComplete = milliseconds(peer.identityQuerySeconds);
    record.totalDiscovery = milliseconds(peer.totalSeconds);
    record.verifiableIdentity = peer.verifiable;
    record.zplkVersion = peer.zplkVersion;
    record.platform = peer.platform;
    record.rssi = peer.rssi;
    SFQMTSubmit(metricID::flicketPeerDiscoveredInfo, record);
}

void logFlicketSessionInfo(const FlicketSessionInfo& session) {
    logToDashboard("SessionInfo", dashboardEntries(session));

    QMTSharingFlicketSessionInfo record;
    record.sessionID = session.sessionID;
    record.browserID = session.browserID;
    record.bundleID = session.bundleID;
    record.startTimestamp = session.startMs;
    // The session gives seconds and the record takes milliseconds; startMs above already has that
    // unit and is copied unchanged.
    record.sessionDuration = milliseconds(session.durationSeconds);
    record.firstDiscovery = milliseconds(session.firstDiscoverySeconds);
    record.totalPeersDiscovered = session.totalPeers;
    record.maxPeersDiscovered = session.maxPeers;
    record.transfersInitiated = session.transfersStarted;
    record.transfersCompleted = session.transfersCompleted;
    record.legacyMode = session.legacy;
    SFQMTSubmit(metricID::flicketSessionInfo, record);

    // One sample per session in each distribution, with the first discovery in seconds, not
    // milliseconds. The discoverability level goes here and to the dashboard but is not set in the
    // record.
    metrics::pushToDistribution(kSDTimeToFirstDiscovery, session.firstDiscoverySeconds);
    metrics::pushToDistribution(kSDMaxServicesDiscovered, session.maxPeers);
    metrics::pushToDistribution(kSDDiscoverabilityLevel, session.discoverabilityLevel);
}

void logShareSheetActivityType(const std::optional<std::string>& sessionID,
                               const std::optional<std::string>& activityType) {
    // A missing activity is spelled out as "No user action" here, whereas the record below leaves
    // the field absent.
    logToDashboard("ActivityType",
                   {{"sid", sessionID.value_or("")}, {"activityType", activityType.value_or("No user action")}});

    QMTSharingSheetActivityType record;
    record.sessionID = sessionID;
    record.activityType = activityType;
    SFQMTSubmit(metricID::sheetActivityType, record);
}

void logFlicketPowerEvent(const std::optional<std::string>& subevent, const std::optional<std::string>& state,
                          const std::optional<std::string>& identifier, std::int32_t processID) {
    // A key is added just for what is known, so an event without details goes out with an empty
    // dictionary and not with blank entries.
    Dictionary fields;
    if (subevent) fields["Subevent"] = *subevent;
    if (state) fields["State"] = *state;
    // 0 and negative numbers stand for no process, and the key is then left out.
    if (processID > 0) fields["pid"] = processID;
    if (identifier) fields["id"] = *identifier;
    SFJoulebookEvent(kSDPowerEventNameFlicket, fields);
}

void logFlicketInterfaceFailure(bool disableZPLK) {
    // The flag picks the interface to report: true gives lan0, false gives zplk0.
    const auto reported = metrics::reportInterfaceFailure(disableZPLK ? "lan0" : "zplk0");
    // The caller gets no result, so a failed report shows up in the log alone.
    if (!reported) flicket_log.error("Report interface failure failed (%d)", reported.error().code);
}
