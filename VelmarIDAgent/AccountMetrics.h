#pragma once

#include "platform/metrics/Metrics.h"

enum class UnexpectedEvent { unknownCertificateStatus = 1, keysDoNotMatch = 2, identityLookup = 3 };

// The context text never holds an address or a number.
inline void logUnexpectedEvent(UnexpectedEvent event, const std::string& contextString,
                               std::optional<std::int64_t> contextInt = {}) {
    Dictionary fields{{"event", static_cast<int>(event)}, {"contextString", contextString}};
    if (contextInt) fields["contextInt"] = *contextInt;
    SFMetricsLog("com.velmar.sharing.VXAUnexpectedEvent", fields);
}
