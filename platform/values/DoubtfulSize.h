#pragma once

#include "platform/values/Files.h"

// Where nothing lies on a disk, as in /proc and /sys, the size of a file is told as 0 or as one page, whatever can be
// read there. So only reading tells a size up to this one.
inline constexpr std::int64_t doubtfulSizeMax = 4096;

// What is left to read, which is at most 16 MiB. Does not wait if the file was opened with O_NONBLOCK.
Result<Bytes> readToEnd(const Descriptor& file);
