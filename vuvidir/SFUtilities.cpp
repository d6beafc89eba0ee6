#include "vuvidir/SFUtilities.h"

#include <cmath>

#include "platform/queues/Timer.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

bool SFIsDevicePhone() { return Facts().get(facts::deviceClass) == "phone"; }

bool SFIsDeviceSonvale() { return Facts().get(facts::deviceClass) == "audio-accessory"; }

bool SFIsFennamoorDevice() { return Facts().get(facts::fennamoorRegion); }

bool SFDeviceSupportsFlicket() { return Facts().get(facts::supportsBeaming); }

bool IsVelmarInternalBuild() { return Facts().get(facts::internalBuild); }

std::optional<std::int64_t> Prefs_GetInt64(std::string_view domain, std::string_view key) {
    const Value found = Defaults(domain).value(key);
    const auto* text = found.as<std::string>();
    return text ? parseNumber<std::int64_t>(*text) : found.to<std::int64_t>();
}

std::string SFCompactStringFromCollection(const Value& collection) { return collection.description(); }

std::string SFCompactStringFromCollection(const std::vector<std::string>& texts) {
    return SFCompactStringFromCollection(toArray(texts));
}

std::string SFHexStringForData(ByteView data) { return toHex(data); }

std::string SFStringFromTimeInterval(double seconds) {
    if (seconds < 0) return "-" + SFStringFromTimeInterval(-seconds);
    if (!std::isfinite(seconds) || seconds < 60) return formatText("%.3gs", seconds);
    constexpr std::pair<double, const char*> units[] = {{Date::secondsPerDay, "d"}, {3600, "h"}, {60, "m"}, {1, "s"}};
    std::vector<std::string> parts;
    for (const auto& [size, letter] : units) {
        if (seconds >= size) parts.push_back(formatText("%.0f%s", std::floor(seconds / size), letter));
        seconds = std::fmod(seconds, size);
    }
    return join(parts, " ");
}

void SFDispatchTimerSet(Timer& timer, double startSeconds) {
    if (startSeconds < 0)
        timer.cancel();
    else
        timer.arm(fromSeconds(startSeconds));
}
