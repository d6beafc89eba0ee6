/*
 * Writes a date as UTC text in whole seconds, and reads the same form back.
 */
#include "platform/values/Date.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>

std::string Date::text() const {
    constexpr double year1 = -62135596800, endOfYear9999 = 253402300799;
    // Keeps the year within four digits. NaN is handled apart, since clamp would let it through to
    // the integer conversion.
    const double seconds = std::isnan(since1970) ? 0 : std::clamp(since1970, year1, endOfYear9999);
    // Rounds down before 1970 too: -0.5 becomes -1, which is 23:59:59 on the last day of 1969.
    const auto whole = static_cast<std::time_t>(std::floor(seconds));
    std::tm parts{};
    gmtime_r(&whole, &parts);
    char text[80];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02dZ", parts.tm_year + 1900, parts.tm_mon + 1,
                  parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec);
    return text;
}

std::optional<Date> Date::parse(std::string_view text) {
    const std::string terminated(text);
    std::tm parts{};
    // strptime returns where it stopped, or null for a mismatch, so this also refuses text that
    // goes on after the Z.
    if (strptime(terminated.c_str(), "%Y-%m-%dT%H:%M:%SZ", &parts) != terminated.c_str() + text.size()) return {};
    return Date{static_cast<double>(timegm(&parts))};
}
