#pragma once

#include <chrono>
#include <functional>

using Task = std::function<void()>;
using Duration = std::chrono::nanoseconds;
using Instant = std::chrono::time_point<std::chrono::steady_clock, Duration>;  // monotonic; ask the engine for it
using namespace std::chrono_literals;

inline constexpr Duration forever = Duration::max();

inline double toSeconds(Duration duration) { return static_cast<double>(duration.count()) / 1e9; }
Duration fromSeconds(double seconds);            // what does not fit saturates; NaN gives 0
Instant later(Instant instant, Duration delay);  // saturates; a negative delay counts as none
