#pragma once

#include "platform/records/Record.h"
#include "platform/values/Files.h"

// The files in a device's folder that its metrics go to. All programs of the device append to them, nothing is sent
// anywhere, and the user may delete them at any time.
namespace metrics {

inline constexpr std::string_view folderName = "Metrics";

// One protocol-buffer message, whose repeated field 1 holds the MetricsEntry records.
inline constexpr std::string_view recordsFile = "records.pb";
inline constexpr std::uint32_t entryFieldNumber = 1;

// clang-format off
PROTO_RECORD(MetricsEntry,
    (1, u32, identifier)
    (2, text, recordClass)
    (3, bytes, record)
    (4, u64, timeMs));  // since 1970
// clang-format on

// One JSON object on each line.
inline constexpr std::string_view dashboardFile = "dashboard.jsonl";    // the dictionary as it was given
inline constexpr std::string_view aggregatesFile = "aggregates.jsonl";  // "counter", "amount"; "distribution", "value"
inline constexpr std::string_view eventsFile = "events.jsonl";          // "event", "fields"
inline constexpr std::string_view powerFile = "power.jsonl";            // "client", "name", "fields"
inline constexpr std::string_view interfaceFailuresFile = "interface-failures.jsonl";  // "interface"

// Peers cause entries too, so a file that reaches this size becomes NAME.old, in place of the one before.
inline constexpr std::size_t fileSizeMax = 8 << 20;

// Makes the file and its folder if need be. An entry stays whole among those that other threads and processes append.
Result<void> appendEntry(const Path& file, ByteView entry, std::size_t sizeMax = fileSizeMax);

// Of a file of records: the half entry that a loss of power has left, with what was written behind it. None of that can
// be read, nor could any later entry.
void cutUnreadableEnd(const Path& records);

}  // namespace metrics
