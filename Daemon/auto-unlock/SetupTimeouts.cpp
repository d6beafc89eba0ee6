#include "Daemon/auto-unlock/SetupTimeouts.h"

#include "platform/qdn/QDNServerBag.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

SetupTimeout SDAutoUnlockSetupTimeout(std::string_view timeoutKey, std::string_view percentageKey,
                                      std::int64_t defaultSeconds) {
    const QDNServerBag bag = QDNServerBag::sharedInstance();
    const auto seconds = bag.objectForKey(timeoutKey).to<std::int64_t>();
    const auto percentage = bag.objectForKey(percentageKey).to<std::int64_t>();
    if (!seconds || !percentage) {
        auto_unlock_log.notice(
            "Using default value for timeout (default value: %ld, timeout key: %@, server timeout: %@, timeout "
            "percentage %@)",
            defaultSeconds, timeoutKey, seconds, percentage);
        return {defaultSeconds};
    }

    auto_unlock_log.notice("QDN server bag contains keys (timeout key: %@, server timeout: %@, timeout percentage %@)",
                           timeoutKey, seconds, percentage);
    const auto drawn = static_cast<std::int64_t>(Device::current().random.below(100));
    if (*percentage > 100 || drawn >= *percentage) {
        auto_unlock_log.notice("Using default timeout (random number: %ld)", drawn);
        return {defaultSeconds};
    }
    auto_unlock_log.notice("Using server timeout (random number: %ld)", drawn);
    return {.seconds = *seconds, .fromServer = true};
}

SetupTimeout SDAutoUnlockSetupResponseTimeout() {
    return SDAutoUnlockSetupTimeout("au-setup-response-timeout", "au-setup-response-timeout-percentage", 60);
}

SetupTimeout SDAutoUnlockSetupQDNMessageTimeout() {
    return SDAutoUnlockSetupTimeout("au-setup-message-timeout", "au-setup-message-timeout-percentage", 45);
}
