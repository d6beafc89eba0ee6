#pragma once

#include "platform/chatter/IMItem.h"

inline constexpr double IMMessageItemExpireStateExpiringDuration = 120, IMMessageItemExpireStateExpiredDuration = 180;

// What the present time means for one message.
struct TimeVerdict {
    std::optional<Dictionary> entry;  // for the reply; nothing: no change
    bool isFinal = false;             // it is to be deleted, or failed
    double interval = 0;              // the seconds until its next change; 0: none
};

double secondsSince(MessageTime date, Date now);  // more than any, if it lies ahead
TimeVerdict computeExpireState(const IMItem& message, Date now);
TimeVerdict computeWatchdogState(const IMItem& message, Date now, double duration);
