/*
 * Reads on until read gives 0, so that no told size is needed, and gives up with EFBIG past 16
 * MiB.
 */
#include "platform/values/DoubtfulSize.h"

#include <unistd.h>

#include <cerrno>

Result<Bytes> readToEnd(const Descriptor& file) {
    constexpr std::size_t sizeMax = 16 << 20;
    Bytes content;
    for (std::size_t size = 0; size <= sizeMax;) {
        // Starts with 8192 bytes, and later doubles what has been read.
        content.resize(2 * std::max<std::size_t>(size, doubtfulSizeMax));
        const ssize_t more = TEMP_FAILURE_RETRY(read(file.get(), &content[size], content.size() - size));
        if (more < 0) return errnoError(errno);
        size += more;
        if (more > 0) continue;
        content.resize(size);
        return content;
    }
    return errnoError(EFBIG);
}
