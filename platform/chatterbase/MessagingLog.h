#pragma once

#include "platform/log/Log.h"

// The categories that the whole messaging daemon shares.
inline constexpr Log messaging_log{"Daemon"};
inline constexpr Log registration_log{"Registration"};
inline constexpr Log warning_log{"Warning"};

inline const char* flagText(bool flag) { return flag ? "YES" : "NO"; }

// A backtrace and a crash report, as far as this system has them: a line at the level of a fault. The program goes on.
inline void simulateCrashReport(const Log& category, const Error& exception) {
    category.fault("Simulated crash report: %@", exception);
}
