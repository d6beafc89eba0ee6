#include "Cardstage/common/setup/UsageRecords.h"

#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"

namespace {

std::string badPINText(std::optional<std::uint32_t> badPIN) {
    return badPIN ? ", badPIN " + std::to_string(*badPIN) : "";
}

}  // namespace

void UsageRecords::viewDidAppear(const Dictionary& userInfo) {
    common_ = {userInfo.get("sessionUUID", ""), metrics::clampTo<std::int32_t>(userInfo.get("rssi", 0.0))};
    viewAppearedTicks_ = Program::current().engine.now();
}

std::optional<UsageRecords::Written> UsageRecords::logUsageStart(std::int32_t action,
                                                                 std::optional<std::uint32_t> badPIN) {
    if (std::exchange(loggedUsageStart_, true)) return {};
    const Written written = write("Start", {{"action", action}});
    log_.warning("%{public}@: Start, ID %{public}@, RSSI %d, action %d, userMs %llu%{public}@", card_, written.sid,
                 written.rssi, action, written.ms, badPINText(badPIN));
    return written;
}

std::optional<UsageRecords::Written> UsageRecords::logUsageDone(std::int64_t status,
                                                                std::optional<std::uint32_t> badPIN, Dictionary more) {
    if (std::exchange(loggedUsageDone_, true)) return {};
    more["error"] = status;
    if (badPIN) more["badPIN"] = *badPIN;
    const Written written = write("Done", std::move(more));
    log_.warning("%{public}@: Done, ID %{public}@, RSSI %d, error %lld, totalMs %llu%{public}@", card_, written.sid,
                 written.rssi, status, written.ms, badPINText(badPIN));
    return written;
}

UsageRecords::Written UsageRecords::write(const char* operation, Dictionary record) const {
    Written written = common_;
    if (viewAppearedTicks_) written.ms = (Program::current().engine.now() - *viewAppearedTicks_) / 1ms;
    record["sid"] = written.sid;
    record["rssi"] = written.rssi;
    record["ms"] = written.ms;
    if (!metricsEvents_.empty()) {
        SFMetricsLog(metricsEvents_ + operation, record);
        return written;
    }
    record["_cat"] = card_;
    record["_op"] = operation;
    SFDashboardLogJSON(record);
    return written;
}
