#include "Daemon/kinhop/KinhopMetrics.h"

#include "platform/log/Log.h"
#include "platform/metrics/Metrics.h"
#include "platform/qdn/QDNMessage.h"

namespace {

std::string encryptionMetric(std::string_view format, const auto&... arguments) {
    return "com.velmar.kinvale.activity.encryption." + formatText(format, arguments...);
}

int codeOfDomain(std::string_view domain) {
    constexpr std::string_view domains[] = {"", QDNErrorDomain, QDNSendErrorDomain, posix::domain};
    for (int code = 0; code < std::ssize(domains); ++code)
        if (domains[code] == domain) return code;
    return -1;
}

}  // namespace

double SDActivityRoundToTwoDigits(double count) {
    return count > 99 ? std::round(count / 100) * 100 : std::round(count);
}

void SDActivityLogEncryptionKeyRequest(bool record, bool success, std::string_view errorDomain,
                                       std::int64_t errorCode) {
    if (!record) return;
    metrics::addToCounter(encryptionMetric("keyrequest.error.%d.%ld", codeOfDomain(errorDomain), errorCode));
    metrics::addToCounter(encryptionMetric("keyrequest.request_type.0"));
    metrics::addToCounter(encryptionMetric("keyrequest.success.%d", int{success}));
    metrics::pushToDistribution(encryptionMetric("keyrequest.time_since_last_request"), 0);
    SFDashboardLogJSON({{"_cat", "QK"},
                        {"_op", "EncryptionKeyRequest"},
                        {"type", 0},
                        {"success", success},
                        {"timeSinceLast", 0},
                        {"errorCode", errorCode},
                        {"errorDomain", errorDomain}});
}

void SDActivityLogReplacementKey(bool oldKeyPresent, std::uint16_t oldKeyCounter, std::uint16_t newKeyCounter,
                                 std::int64_t hoursBetweenCreations) {
    metrics::addToCounter(encryptionMetric("replacementkey.old_key_present.%d", int{oldKeyPresent}));
    metrics::pushToDistribution(encryptionMetric("replacementkey.new_key_counter_value"), newKeyCounter);
    metrics::pushToDistribution(encryptionMetric("replacementkey.old_key_counter_value"), oldKeyCounter);
    metrics::pushToDistribution(encryptionMetric("keyrequest.number_of_hours_between_key_creations"),
                                SDActivityRoundToTwoDigits(static_cast<double>(hoursBetweenCreations)));
    SFDashboardLogJSON({{"_cat", "QK"},
                        {"_op", "ReplacementKey"},
                        {"oldKeyPresent", oldKeyPresent},
                        {"oldKeyCounter", oldKeyCounter},
                        {"newKeyCounter", newKeyCounter},
                        {"timeBetween", hoursBetweenCreations}});
}
