#pragma once

#include "platform/log/LogSink.h"
#include "platform/values/Files.h"
#include "platform/values/HiddenMutex.h"

// A device's log file, which all its programs append to, one write for each entry. When it has grown past the limit
// it becomes "<name>.1", replacing the one before.
class FileLog final : public LogSink {
public:
    static Path pathIn(const Path& deviceFolder) { return deviceFolder / "device.log"; }
    // QUOLM_LOG_LEVEL=10 to 90; QUOLM_LOG_PRIVATE=1 shows private arguments.
    static LogOptions optionsFromEnvironment();

    FileLog(Path path, LogOptions options, std::size_t sizeMax = 8 << 20);
    void write(LogEntry entry) override;

private:
    const Path path_;
    const std::size_t sizeMax_;
    HiddenMutex mutex_;
    Descriptor file_;
};
