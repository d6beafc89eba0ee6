/*
 * Turns the files in a device's metrics folder back into objects, either one JSON dictionary per
 * line or a sequence of encoded entries. A file that cannot be read counts as empty, so a test
 * sees no records before the first report.
 */
#include "platform/testing/RecordedMetrics.h"

#include "platform/values/Json.h"
#include "platform/values/Text.h"

std::vector<Dictionary> RecordedMetrics::lines(std::string_view file) const {
    const Bytes content = readFile(folder_ / file).valueOr({});
    std::vector<Dictionary> objects;
    for (const std::string& line : split(asText(content), '\n')) {
        if (!line.empty()) objects.push_back(*json::readDictionary(line));
    }
    return objects;
}

std::vector<metrics::MetricsEntry> RecordedMetrics::entries() const {
    const Bytes content = readFile(folder_ / metrics::recordsFile).valueOr({});
    std::vector<metrics::MetricsEntry> found;
    for (proto::Reader reader(content); !reader.atEnd();) {
        // Each entry is a field with the same number, so any other key means a damaged file.
        CHECK(reader.key().number == metrics::entryFieldNumber);
        found.push_back(proto::decode<metrics::MetricsEntry>(reader.lengthDelimited()).value());
        CHECK(!reader.failed());
    }
    return found;
}
