#include "messaging/agents/Postwright/TimeRules.h"

#include <algorithm>

#include "platform/chatterbase/RelaymoorProtocol.h"

namespace {

double timeSinceStartedExpiring(const IMItem& message, const StoreClock& clock) {
    const MessageTime start = message.isFromMe() ? message.time : message.expiryReferenceTime;
    return start == 0 ? 0 : clock.secondsSince(start, StoreClock::Asleep::counts);
}

}  // namespace

TimeVerdict computeExpireState(const IMItem& message, const StoreClock& clock) {
    if (message.expireState > IMItem::expiredState) return {};
    const double time = timeSinceStartedExpiring(message, clock);
    if (time <= IMMessageItemExpireStateExpiringDuration)
        return {.interval = IMMessageItemExpireStateExpiringDuration - time};

    TimeVerdict verdict{.isFinal = time > IMMessageItemExpireStateExpiredDuration};
    if (!verdict.isFinal) verdict.interval = IMMessageItemExpireStateExpiredDuration - time;
    if (verdict.isFinal || message.expireState != IMItem::expiredState)
        verdict.entry = recordFields::encode(ExpireEntry{IMItem::expiredState, verdict.isFinal});
    return verdict;
}

TimeVerdict computeWatchdogState(const IMItem& message, const StoreClock& clock, double duration) {
    if (message.time == 0) return {};
    const double age = clock.secondsSince(message.time);
    if (age <= duration) return {.interval = duration - age};
    return {.entry = recordFields::encode(WatchdogEntry{.shouldFailSend = true}), .isFinal = true};
}
