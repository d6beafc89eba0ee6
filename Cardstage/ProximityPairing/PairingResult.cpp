/*
 * Collects the times and the outcome of one card and sends them as one record to the metrics, the
 * dashboard and the log. The first outcome stays until a new attempt clears it.
 */
#include "Cardstage/ProximityPairing/PairingResult.h"

#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/common/CardRecords.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"

void PairingResult::cardAppeared() { viewAppearedTime_ = Program::current().engine.now(); }

void PairingResult::attemptStarted() {
    // Another try reopens the outcome, so that after -6709 it can still settle on 0.
    pairErrorCode_ = noOutcome;
    pairStartTime_ = Program::current().engine.now();
    // A second try moves the start of the pairing, but the user's first response keeps its time.
    if (!userResponseTime_) userResponseTime_ = pairStartTime_;
}

void PairingResult::userLeft(std::int32_t code) {
    settle(code);
    if (!userResponseTime_) userResponseTime_ = Program::current().engine.now();
}

bool PairingResult::settle(std::int32_t code) {
    // After settle(-6709), for example, userLeft leaves -6709 in place.
    if (pairErrorCode_ != noOutcome) return false;
    pairErrorCode_ = code;
    return true;
}

void PairingResult::reportOnce(const std::optional<std::string>& sessionUUID) {
    // The flag is set before anything is sent, and whatever happens after the first report goes
    // unrecorded.
    if (std::exchange(reported_, true)) return;
    const Instant now = Program::current().engine.now();
    const auto between = [&](std::optional<Instant> from, std::optional<Instant> to) {
        // A missing time counts as now: without an attempt pairMs is 0, and without a response
        // userMs runs from the appearance until this report.
        return metrics::milliseconds<std::uint32_t>(toSeconds(to.value_or(now) - from.value_or(now)));
    };
    const std::uint32_t userMs = between(viewAppearedTime_, userResponseTime_), pairMs = between(pairStartTime_, now);
    // This says that an attempt began, not that it succeeded.
    const bool userAccepted = pairStartTime_.has_value();
    const std::string session = sessionUUID.value_or("");

    QMTSharingProximityPairingResult record;
    record.sessionUUID = sessionUUID;
    record.userAccepted = userAccepted;
    record.userResponseMs = userMs;
    record.errorCode = pairErrorCode_;
    record.pairingMs = pairMs;
    SFQMTSubmit(metricID::proximityPairingResult, record);
    SFDashboardLogJSON({{"_cat", "PP"},
                        {"_op", "PairResult"},
                        {"sid", session},
                        {"accept", userAccepted},
                        {"error", pairErrorCode_},
                        {"userMs", userMs},
                        {"pairMs", pairMs}});
    gLogCategory_ProxPairUI.warning("PP: PairResult, ID %{public}@, accept %d, error %d, userMs %u, pairMs %u", session,
                                    int{userAccepted}, pairErrorCode_, userMs, pairMs);
}
