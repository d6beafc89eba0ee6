#include "Cardstage/common/setup/UsageRecords.h"

#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"

void UsageRecords::viewDidAppear(const Dictionary& userInfo) {
    common_ = {userInfo.get("sessionUUID", ""), metrics::clampTo<std::int32_t>(userInfo.get("rssi", 0.0))};
    viewAppearedTicks_ = Program::current().engine.now();
}

std::optional<UsageRecords::Written> UsageRecords::start(std::int32_t action, Dictionary more) {
    if (std::exchange(loggedUsageStart_, true)) return {};
    more["action"] = action;
    return write("Start", std::move(more));
}

std::optional<UsageRecords::Written> UsageRecords::done(std::int64_t status, Dictionary more) {
    if (std::exchange(loggedUsageDone_, true)) return {};
    more["error"] = status;
    return write("Done", std::move(more));
}

UsageRecords::Written UsageRecords::write(const char* operation, Dictionary record) const {
    Written written = common_;
    if (viewAppearedTicks_) written.ms = (Program::current().engine.now() - *viewAppearedTicks_) / 1ms;
    record["sid"] = written.sid;
    record["rssi"] = written.rssi;
    record["ms"] = written.ms;
    if (destination_ == Destination::metricsEvents) {
        SFMetricsLog(category_ + operation, record);
        return written;
    }
    record["_cat"] = category_;
    record["_op"] = operation;
    SFDashboardLogJSON(record);
    return written;
}
