#pragma once

#include <mutex>
#include <vector>

#include "platform/log/Log.h"
#include "platform/values/Date.h"

struct LogEntry {
    Date time;
    std::string program, category;
    int level;
    std::string text;

    // "2026-01-01T08:00:00.250Z conveyd 40 [daemon] text". Further lines of the text are indented and control
    // characters are blanked, so that no argument can pass for an entry.
    std::string line() const;
};

struct LogOptions {
    int levelMin = logLevel::info;
    bool showsPrivate = false;
    bool showsUnmarked = false;  // texts count as public unless they are marked private
};

// Where a program's log goes; published in the Program by whoever starts it. Written to from any thread.
class LogSink {
public:
    explicit LogSink(LogOptions options) : options(options) {}
    virtual ~LogSink() = default;
    virtual void write(LogEntry entry) = 0;

    const LogOptions options;
};

// Keeps all levels for a test to read. With TEST_LOG=1 in the environment it prints them too.
class MemoryLog final : public LogSink {
public:
    explicit MemoryLog(LogOptions options = {.levelMin = logLevel::verbose}) : LogSink(options) {}
    void write(LogEntry entry) override;

    std::vector<LogEntry> entries() const;
    int count(std::string_view piece) const;  // entries whose text holds the piece
    bool contains(std::string_view piece) const { return count(piece) > 0; }
    std::string text() const;
    void clear();

private:
    mutable std::mutex mutex_;
    std::vector<LogEntry> entries_;
};
