#pragma once

#include <cmath>
#include <limits>

#include "platform/records/Record.h"
#include "platform/values/Result.h"

// Where programs report how they are used. These work on any queue of a program, and write to the files of its device
// (MetricsFile.h). Metrics never fail their caller: what cannot be written is dropped.

// Makes the device's metrics folder, and mends what a loss of power has left there. A program that submits records
// calls it at its start.
void SFQMTEnsureInitialized();

// The record's own `timestamp` stays as it is; the time is stored beside it.
void SFQMTSubmit(std::uint32_t identifier, const proto::Record& record);
template <std::invocable Filler>
void SFQMTSubmit(std::uint32_t identifier, const Filler& filler) {
    SFQMTSubmit(identifier, filler());
}

// "_cat" names the area and "_op" the event.
void SFDashboardLogJSON(const Dictionary& record);

void SFMetricsLog(std::string_view event, const Dictionary& fields);

// An event of the sharing features for the power log.
void SFJoulebookEvent(std::string_view name, const Dictionary& fields);

namespace metrics {

inline constexpr int sharingPowerLogClient = 21;

void addToCounter(std::string_view key, std::int64_t amount = 1);
void pushToDistribution(std::string_view key, double value);  // drops NaN and infinity, which would spoil any average
void logPowerEvent(int client, std::string_view name, const Dictionary& fields);
Result<void> reportInterfaceFailure(std::string_view interface);

// Toward zero. What lies beyond T becomes its nearest limit, and NaN becomes 0.
template <WholeNumber T>
T clampTo(double number) {
    using Limits = std::numeric_limits<T>;
    if (number >= static_cast<double>(Limits::max())) return Limits::max();
    if (number <= static_cast<double>(Limits::min())) return Limits::min();
    return std::isnan(number) ? 0 : static_cast<T>(number);
}

template <WholeNumber T>
T milliseconds(double seconds) {
    return clampTo<T>(seconds * 1000);
}

}  // namespace metrics
