/*
 * Words counts, sizes, names, statuses and paths for the user. Each function only builds a text
 * from its arguments.
 */
#include "tools/beam/Texts.h"

#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

std::string countText(std::uint64_t count, std::string_view noun) {
    return formatText("%llu %s%s", count, noun, count == 1 ? "" : "s");
}

std::string sizeText(std::uint64_t bytes) {
    constexpr std::string_view units[] = {"kB", "MB", "GB", "TB", "PB", "EB"};
    constexpr double step = 1000, roundsToNextUnit = 999.5, roundsToTen = 9.95;
    if (bytes < step) return countText(bytes, "byte");

    const std::string_view* unit = units;
    double amount = static_cast<double>(bytes) / step;
    // Moves on where rounding would show 1000: 999'600 bytes are 999.6 kB, so they become "1.0
    // MB". The largest 64-bit number ends at about 18 EB, so the units do not run out.
    for (; amount >= roundsToNextUnit; ++unit) amount /= step;
    // From 9.95 one decimal would round to "10.0", so 9'960 bytes become "10 kB".
    return formatText(amount < roundsToTen ? "%.1f %s" : "%.0f %s", amount, *unit);
}

std::string namesText(const SFLeftOutItems& items) {
    const std::string names = join(items.firstNames, ", ");
    const std::size_t named = items.firstNames.size();
    return items.count > named ? formatText("%s and %llu more", names, items.count - named) : names;
}

std::string statusText(std::int64_t status) {
    return status == kSFStatusNoConnection ? "conveyd has ended" : std::string(SFErrorText(status));
}

std::string pathText(const Path& path, const Path& home) {
    const Path inHome = path.lexically_relative(home);
    // A home of "/" or "" shortens nothing. The test for an empty result must come before its
    // first part is read.
    if (!home.has_relative_path() || inHome.empty() || *inHome.begin() == "..") return path;
    return "~" / inHome;
}
