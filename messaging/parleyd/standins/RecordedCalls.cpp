#include "messaging/parleyd/standins/RecordedCalls.h"

#include "platform/log/Log.h"

void recordCall(std::string_view receiver, std::string_view call, const Array& arguments) {
    constexpr Log recorded_log{"Recorded"};
    if (arguments.empty())
        recorded_log.info("%{public}@ %{public}@", receiver, call);
    else
        recorded_log.info("%{public}@ %{public}@ %@", receiver, call, Value(arguments));
}
