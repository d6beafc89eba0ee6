/*
 * Keeps the row that each kind of check has reached in a preferences domain of its own. read
 * fetches it and, the first time, compares it with the store's sequence number; write logs and
 * stores a new one. A failure to store is logged and goes no further.
 */
#include "messaging/agents/Postwright/Watermark.h"

#include "messaging/agents/Postwright/PostwrightLog.h"
#include "platform/chatter/store/IMDMessageStore.h"
#include "platform/settings/Defaults.h"

namespace {

struct WatermarkRow {
    const char *domain, *key, *updating, *resetting;
    bool has32Bits = false;

    // Cuts the row to its low 32 bits where the preference is that narrow, so 4294967301 becomes
    // 5. The sequence number is cut alike, or the two could not be compared.
    std::int64_t narrowed(std::int64_t row) const { return has32Bits ? static_cast<std::int32_t>(row) : row; }
    void store(std::int64_t row) const {
        if (const Result<void> stored = Defaults(domain).set(key, narrowed(row)); !stored)
            postwright_log.error("Could not store %{public}s: %{public}@", key, stored.error());
    }
};

// clang-format off
constexpr WatermarkRow watermarkRows[] = {
    {"com.velmar.messaging.expire", "expireWatermark_v2", "Updating expiring or expired message watermark to %d", "Expiring or expired watermark (%d) was greater than sequence number (%d) - resetting"},
    {"com.velmar.messaging.watchdog", "watchdogWatermark", "Updating watchdog message watermark to %d", "Watchdog watermark (%d) was greater than sequence number (%d) - resetting"},
    {"com.velmar.messaging.downgrade.sms", "downgradeWatermark", "Updating undelivered message watermark to %d", "Watermark (%d) was greater than sequence number (%d) - resetting", true},
};
// clang-format on

}  // namespace

std::int64_t Watermark::read(IMDMessageStore& messages) {
    // The table is indexed by the value of Of, so its rows must keep the order of that enum.
    const WatermarkRow& kind = watermarkRows[static_cast<int>(check_)];
    const std::int64_t row = kind.narrowed(Defaults(kind.domain).integer(kind.key).value_or(0));
    if (std::exchange(wasCompared_, true)) return row;
    const std::int64_t sequenceNumber = kind.narrowed(orEmpty(messages.sequenceNumber()));
    // A sequence number below 1, as from an empty store or a failed query, says nothing about the
    // mark, which then stays.
    if (sequenceNumber < 1 || row <= sequenceNumber) return row;
    postwright_log.info(kind.resetting, row, sequenceNumber);
    kind.store(0);
    return 0;
}

void Watermark::write(std::int64_t row) const {
    const WatermarkRow& kind = watermarkRows[static_cast<int>(check_)];
    postwright_log.info(kind.updating, row);
    kind.store(row);
}
