#pragma once

#include <sys/stat.h>

#include "platform/values/Files.h"

// Of a link its own, not its target's.
inline std::optional<Date> modificationDate(const Path& file) {
    struct stat status;
    if (lstat(file.c_str(), &status) != 0) return std::nullopt;
    return Date{static_cast<double>(status.st_mtime)};
}
