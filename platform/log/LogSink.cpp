/*
 * Formats entries as lines and keeps them in memory. One mutex guards the entries of a MemoryLog;
 * readers count under it or work on a copy, so other threads may write meanwhile.
 */
#include "platform/log/LogSink.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

std::string LogEntry::line() const {
    std::vector<std::string> lines = split(text, '\n');
    // Blanked only after the split, since the line breaks that part the text are control
    // characters too.
    for (std::string& line : lines) line = withoutControlCharacters(line);
    std::string stamp = time.text();
    // A time ending in .25 gives 250, put before the closing "Z". Cutting instead of rounding
    // keeps it below 1000.
    const auto milliseconds = static_cast<int>((time.since1970 - std::floor(time.since1970)) * 1000);
    stamp.insert(stamp.size() - 1, formatText(".%03d", milliseconds));
    return formatText("%s %s %d [%s] %s\n", stamp, program, level, category, join(lines, "\n    "));
}

void MemoryLog::write(LogEntry entry) {
    if (std::getenv("TEST_LOG")) {
        const Program* program = Program::currentOrNull();
        const std::string device = program ? program->device.folder.filename().native() : "";
        std::fputs((device + " " + entry.line()).c_str(), stderr);
    }
    std::lock_guard lock(mutex_);
    entries_.push_back(std::move(entry));
}

std::vector<LogEntry> MemoryLog::entries() const {
    std::lock_guard lock(mutex_);
    return entries_;
}

int MemoryLog::count(std::string_view piece) const {
    std::lock_guard lock(mutex_);
    return static_cast<int>(
        std::ranges::count_if(entries_, [&](const LogEntry& entry) { return entry.text.find(piece) != piece.npos; }));
}

std::string MemoryLog::text() const {
    std::string text;
    // entries() locks and returns a copy; holding the mutex here as well would lock it twice in
    // one thread.
    for (const LogEntry& entry : entries()) text += entry.line();
    return text;
}

void MemoryLog::clear() {
    std::lock_guard lock(mutex_);
    entries_.clear();
}
