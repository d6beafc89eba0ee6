#include "platform/log/FileLog.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cstdlib>

#include "platform/values/Text.h"

LogOptions FileLog::optionsFromEnvironment() {
    LogOptions options;
    if (const char* level = std::getenv("QUOLM_LOG_LEVEL"))
        options.levelMin = parseNumber<int>(level).value_or(options.levelMin);
    if (const char* shown = std::getenv("QUOLM_LOG_PRIVATE")) options.showsPrivate = std::string_view(shown) == "1";
    return options;
}

FileLog::FileLog(Path path, LogOptions options, std::size_t sizeMax)
    : LogSink(options), path_(std::move(path)), sizeMax_(sizeMax) {}

void FileLog::write(LogEntry entry) {
    const std::string line = entry.line();
    std::lock_guard lock(mutex_);

    struct stat open {
    }, named{};
    if (file_ && fstat(file_.get(), &open) == 0 && static_cast<std::size_t>(open.st_size) > sizeMax_) {
        // Of the programs that find it full, only the first to get the lock still finds it under its name.
        flock(file_.get(), LOCK_EX);
        if (stat(path_.c_str(), &named) == 0 && named.st_ino == open.st_ino)
            rename(path_.c_str(), (path_.native() + ".1").c_str());
        file_ = {};
    }
    if (!file_ || open.st_nlink == 0) file_ = openFile(path_, O_WRONLY | O_CREAT | O_APPEND).valueOr({});
    (void)writeAll(file_.get(), asBytes(line));  // there is nowhere to report it
}
