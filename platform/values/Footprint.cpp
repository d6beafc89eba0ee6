/*
 * Estimates memory by walking a value: one Entry for each value met, plus the bytes of texts and
 * data. An array of "ab" and "c" counts three Entries and 3 bytes.
 */
#include "platform/values/Footprint.h"

std::int64_t footprintOf(const Value& value) {
    std::int64_t bytes = sizeof(Entry);
    if (const auto* text = value.as<std::string>()) bytes += std::ssize(*text);
    if (const auto* data = value.as<Bytes>()) bytes += std::ssize(*data);
    if (const auto* entries = value.as<Dictionary>()) bytes += footprintOf(*entries);
    if (const auto* elements = value.as<Array>())
        for (const Value& element : *elements) bytes += footprintOf(element);
    return bytes;
}

std::int64_t footprintOf(const Dictionary& entries) {
    std::int64_t bytes = 0;
    for (const Entry& entry : entries) bytes += footprintOf(entry.value);
    return bytes;
}
