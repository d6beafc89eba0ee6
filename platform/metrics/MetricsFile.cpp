#include "platform/metrics/MetricsFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "platform/records/Wire.h"

namespace metrics {

Result<void> appendEntry(const Path& file, ByteView entry, std::size_t sizeMax) {
    TRY(makeFolders(file.parent_path()));
    const Descriptor descriptor = TRY(openFile(file, O_WRONLY | O_APPEND | O_CREAT));

    // One write: a second one could land behind another writer's entry.
    const ssize_t written = ::write(descriptor.get(), entry.data(), entry.size());
    if (written < 0) return errnoError(errno, file.native());
    const off_t end = ::lseek(descriptor.get(), 0, SEEK_CUR);
    const off_t start = end - written;
    if (std::cmp_less(written, entry.size())) {
        // Half an entry would make all later ones unreadable.
        if (::ftruncate(descriptor.get(), start) != 0) return errnoError(errno, file.native());
        return posixError(posix::noSpace);
    }

    // Of all writers exactly one crosses the limit, so no lock is needed.
    const bool crossed = start / sizeMax != end / sizeMax;
    if (crossed && ::rename(file.c_str(), (file.native() + ".old").c_str()) != 0) {
        return errnoError(errno, file.native());
    }
    return {};
}

void cutUnreadableEnd(const Path& records) {
    const Bytes content = readFile(records).valueOr({});
    std::size_t readable = 0;
    for (proto::Reader reader(content); !reader.atEnd();) {
        const proto::Key key = reader.key();
        const ByteView entry = reader.lengthDelimited();
        if (reader.failed() || key.number != entryFieldNumber || key.type != proto::WireType::lengthDelimited) break;
        readable = entry.data() + entry.size() - content.data();
    }
    if (readable < content.size()) std::ignore = ::truncate(records.c_str(), static_cast<off_t>(readable));
}

}  // namespace metrics
