#pragma once

#include "platform/values/Files.h"

// As readFile(), for a path that somebody else has named: a pipe or a device, which could keep us waiting, is refused.
inline Result<Bytes> readRegularFile(const Path& path, std::size_t sizeMax) {
    std::error_code problem;
    if (!is_regular_file(path, problem)) return errnoError(problem ? problem.value() : EINVAL, path.native());
    return readFile(path, sizeMax);
}
