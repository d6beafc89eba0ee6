#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

// A point in wall-clock time. The present one comes from the engine.
struct Date {
    static constexpr double secondsPerDay = 86400;
    static constexpr double referenceSince1970 = 978307200;  // 2001-01-01, from where property lists count

    double since1970 = 0;  // seconds

    Date plusSeconds(double seconds) const { return {since1970 + seconds}; }
    double secondsSince(Date earlier) const { return since1970 - earlier.since1970; }

    std::string text() const;  // "2026-01-31T08:00:00Z"
    static std::optional<Date> parse(std::string_view text);

    auto operator<=>(const Date&) const = default;
};
