#pragma once

#include "platform/metrics/MetricsFile.h"

// For tests: reads back what the programs of a device have reported. Stops the process at a malformed file.
class RecordedMetrics {
public:
    explicit RecordedMetrics(const Path& deviceFolder) : folder_(deviceFolder / metrics::folderName) {}

    // The objects in one of the JSON files. Their whole numbers are signed where they fit.
    std::vector<Dictionary> lines(std::string_view file) const;

    std::vector<metrics::MetricsEntry> entries() const;

    // The dictionary forms of the records that were submitted under an identifier.
    template <class R>
    std::vector<Dictionary> records(std::uint32_t identifier) const {
        std::vector<Dictionary> found;
        for (const auto& entry : entries()) {
            if (entry.identifier == identifier)
                found.push_back(proto::decode<R>(entry.record.value()).value().dictionary());
        }
        return found;
    }

private:
    Path folder_;
};
