/*
 * Builds the dashboard records for tethering and for connect-back streams, and writes diagnostic
 * dumps to the daemon's log. In each record _cat and _op tell what the entry is about, and a
 * missing text is sent as "", so every key is present. No state is kept between calls.
 */
#include "Daemon/metrics/DaemonMetrics.h"

#include "platform/metrics/Metrics.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

void logTetheringSuccess(const std::optional<std::string>& targetModel, const std::optional<std::string>& sourceModel,
                         std::optional<std::int64_t> successType, bool discovery, double seconds) {
    constexpr std::int64_t unknownDuration = -1;
    // A negative duration means that none was measured and is sent as -1, not as converted
    // milliseconds: -0.5 gives -1, and 1.25 gives 1250. A missing success type is sent as 0.
    SFDashboardLogJSON({
        {"_cat", "HS"},
        {"_op", "TetherSuccess"},
        {"discovery", discovery},
        {"targetModel", targetModel.value_or("")},
        {"srcModel", sourceModel.value_or("")},
        {"duration", seconds >= 0 ? metrics::milliseconds<std::int64_t>(seconds) : unknownDuration},
        {"successType", successType.value_or(0)},
    });
}

void logTetheringFailure(const std::optional<std::string>& targetModel, const std::optional<std::string>& sourceModel,
                         const Error& error, std::int64_t errorType, bool discovery) {
    SFDashboardLogJSON({
        {"_cat", "HS"},
        {"_op", "TetherFailure"},
        {"discovery", discovery},
        {"targetModel", targetModel.value_or("")},
        {"srcModel", sourceModel.value_or("")},
        {"errorCode", error.code},
        {"errorDomain", error.domain},
        {"errorType", errorType},
    });
}

void logConnectBackStreams(const std::optional<std::string>& bundleID, std::int64_t bytesTransferred, double seconds) {
    SFDashboardLogJSON({
        {"_cat", "KH"},
        {"_op", "ConnectBack"},
        {"bundleID", bundleID.value_or("")},
        {"duration", metrics::milliseconds<std::int64_t>(seconds)},
        {"bytesTransferred", bytesTransferred},
    });
}

void logDebugClassInfo(const std::string& title, const std::vector<std::string>& lines) {
    // The first element is itself a line break and join adds another, so the title starts below
    // the prefix of the log entry, after an empty line. Without lines the two title lines follow
    // each other.
    std::vector<std::string> entry{"\n", "### BEGIN: " + title + " #########################"};
    entry.insert(entry.end(), lines.begin(), lines.end());
    entry.push_back("##### END: " + title + " #########################");
    daemon_log.notice("%@", join(entry, "\n"));
}
