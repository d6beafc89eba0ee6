/*
 * Judges one message by the clock, without touching the store. Both checks turn a stored time into
 * an age through secondsSince and compare it with their limits. Below a limit the verdict carries
 * the wait until it, beyond it the entry for the reply.
 */
#include "messaging/agents/Postwright/TimeRules.h"

#include <limits>

#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/values/StoredDate.h"

namespace {

double timeSinceStartedExpiring(const IMItem& message, Date now) {
    const MessageTime start = message.isFromMe() ? message.time : message.expiryReferenceTime;
    return start == 0 ? 0 : secondsSince(start, now);
}

}  // namespace

double secondsSince(MessageTime time, Date now) {
    // A time that lies ahead, as after the clock was set back, counts as infinitely long ago. It
    // thus exceeds the limits at once, instead of giving a negative age and a very long wait.
    const Date date = dateFromNanoseconds(time);
    return liesAhead(date, now) ? std::numeric_limits<double>::infinity() : now.secondsSince(date);
}

TimeVerdict computeExpireState(const IMItem& message, Date now) {
    if (message.expireState > IMItem::expiredState) return {};
    const double time = timeSinceStartedExpiring(message, now);
    if (time <= IMMessageItemExpireStateExpiringDuration)
        return {.interval = IMMessageItemExpireStateExpiringDuration - time};

    TimeVerdict verdict{.isFinal = time > IMMessageItemExpireStateExpiredDuration};
    if (!verdict.isFinal) verdict.interval = IMMessageItemExpireStateExpiredDuration - time;
    // An entry is made only for a change: a message already in expiredState gets none at 130
    // seconds, just the interval of 50, but gets a final one at 181.
    if (verdict.isFinal || message.expireState != IMItem::expiredState)
        verdict.entry = recordFields::encode(ExpireEntry{IMItem::expiredState, verdict.isFinal});
    return verdict;
}

TimeVerdict computeWatchdogState(const IMItem& message, Date now, double duration) {
    if (message.time == 0) return {};
    const double age = secondsSince(message.time, now);
    if (age <= duration) return {.interval = duration - age};
    return {.entry = recordFields::encode(WatchdogEntry{.shouldFailSend = true}), .isFinal = true};
}
