/*
 * Turns a clock reading in a zone into the moment it stands for, by finding the offset in the
 * zone's file, or else in the system's own, and subtracting it; with neither, the reading counts
 * as universal time.
 */
#include "platform/vcard/TimeZones.h"

#include "platform/values/RegularFile.h"

namespace {

constexpr std::size_t zoneFileSizeMax = 64 << 10;

// The C library converts only for the zone of the whole process, so this reads the first block of a zone's file
// (RFC 8536), which lists its changes until 2037.
std::optional<std::int32_t> offsetFromUniversal(const Path& zoneFile, Date reading) {
    constexpr std::size_t headerSize = 44, changeCountAt = 32, numberSize = 4, ruleSize = 6;
    const Bytes data = readRegularFile(zoneFile, zoneFileSizeMax).valueOr({});
    if (!asText(data).starts_with("TZif")) return {};
    const auto numberAt = [&](std::size_t at) -> std::optional<std::int32_t> {
        if (at + numberSize > data.size()) return {};
        return static_cast<std::int32_t>(readBigEndian(ByteView(data).subspan(at, numberSize)));
    };
    const std::size_t changes = static_cast<std::uint32_t>(numberAt(changeCountAt).value_or(0));
    const std::size_t indicesAt = headerSize + changes * numberSize, rulesAt = indicesAt + changes;
    // If this number lies within the data, so do the times and indices before it, and the loop can
    // read them without a test.
    auto offset = numberAt(rulesAt);
    for (std::size_t change = 0; offset && change < changes; ++change) {
        // The changes are in universal time, so the reading is converted with the offset so far.
        // In Rome's autumn 02:30 occurs twice: less 2 h it is 00:30, before the change at 01:00,
        // so the first one is taken.
        if (reading.since1970 - *offset < *numberAt(headerSize + change * numberSize)) break;
        offset = numberAt(rulesAt + data[indicesAt + change] * ruleSize);
    }
    return offset;
}

}  // namespace

Date dateInZone(Date reading, std::string_view zone) {
    std::optional<std::int32_t> offset;
    // A name with a dot is not looked up, so ".." cannot lead the path elsewhere.
    if (zone.find('.') == zone.npos) offset = offsetFromUniversal("/usr/share/zoneinfo/" + std::string(zone), reading);
    if (!offset) offset = offsetFromUniversal("/etc/localtime", reading);
    return reading.plusSeconds(-offset.value_or(0));
}
