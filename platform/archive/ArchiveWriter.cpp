#include "platform/archive/ArchiveWriter.h"

#include <algorithm>

#include "platform/archive/Libarchive.h"

namespace {

// What all formats can tell: for an earlier time the library would write one in the far future.
constexpr std::int64_t earliestTime = 0, latestTime = UINT32_MAX;

unsigned fileTypeOf(ArchiveEntry::Type type) {
    if (type == ArchiveEntry::Type::folder) return AE_IFDIR;
    return type == ArchiveEntry::Type::symbolicLink ? AE_IFLNK : AE_IFREG;
}

}  // namespace

ArchiveWriter::ArchiveWriter(ArchiveFormat format, ArchiveOutput output)
    : format_(format), output_(std::move(output)), archive_(LIBARCHIVE(archive_write_new)()) {}

ArchiveWriter::~ArchiveWriter() {
    outputError_ = posixError(posix::cancelled);
    // Only closing frees all of the library's memory. But for cpio it would first fill an unfinished entry with zeros,
    // however long that is.
    if (!closed_ && format_ != ArchiveFormat::zip) LIBARCHIVE(archive_write_fail)(archive_);
    LIBARCHIVE(archive_write_close)(archive_);
    LIBARCHIVE(archive_write_free)(archive_);
}

Result<void> ArchiveWriter::open() {
    if (format_ == ArchiveFormat::zip) {
        TRY(checked(LIBARCHIVE(archive_write_set_format_zip)(archive_)));
        // The second puts type and permissions in front of each entry, where the reader of a stream needs them.
        TRY(checked(LIBARCHIVE(archive_write_set_options)(archive_, "zip:compression-level=1,zip:experimental")));
    } else {
        TRY(checked(LIBARCHIVE(archive_write_set_format_cpio_odc)(archive_)));
    }
    if (format_ == ArchiveFormat::gzipCpio) {
        TRY(checked(LIBARCHIVE(archive_write_add_filter_gzip)(archive_)));
        TRY(checked(LIBARCHIVE(archive_write_set_options)(archive_, "gzip:compression-level=1,gzip:!timestamp")));
    }
    LIBARCHIVE(archive_write_set_bytes_per_block)(archive_, 0);

    // A failure is kept from the library, which would leak its filters' memory after one.
    const auto write = [](struct archive*, void* self, const void* data, std::size_t size) -> la_ssize_t {
        ArchiveWriter& writer = *static_cast<ArchiveWriter*>(self);
        if (!writer.outputError_)
            writer.outputError_ = writer.output_({static_cast<const std::uint8_t*>(data), size}).error();
        return size;
    };
    return checked(LIBARCHIVE(archive_write_open)(archive_, this, nullptr, write, nullptr));
}

Result<void> ArchiveWriter::beginEntry(const ArchiveEntry& entry) {
    const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> header(LIBARCHIVE(archive_entry_new)(),
                                                                               LIBARCHIVE(archive_entry_free));
    LIBARCHIVE(archive_entry_copy_pathname)(header.get(), entry.path.c_str());
    LIBARCHIVE(archive_entry_set_mode)(header.get(), fileTypeOf(entry.type) | entry.permissions);
    LIBARCHIVE(archive_entry_set_mtime)(header.get(), std::clamp(entry.modified, earliestTime, latestTime), 0);
    LIBARCHIVE(archive_entry_set_size)(header.get(), entry.size);
    LIBARCHIVE(archive_entry_set_nlink)(header.get(), 1);
    if (!entry.linkTarget.empty()) LIBARCHIVE(archive_entry_copy_symlink)(header.get(), entry.linkTarget.c_str());
    return checked(LIBARCHIVE(archive_write_header)(archive_, header.get()));
}

Result<void> ArchiveWriter::write(ByteView data) {
    return checked(LIBARCHIVE(archive_write_data)(archive_, data.data(), data.size()) == std::ssize(data)
                       ? ARCHIVE_OK
                       : ARCHIVE_FATAL);
}

Result<void> ArchiveWriter::close() {
    closed_ = true;
    return checked(LIBARCHIVE(archive_write_close)(archive_));
}

Result<void> ArchiveWriter::checked(int status) const {
    if (outputError_) return archiveError("The archive could not be passed on", outputError_);
    return status == ARCHIVE_OK ? Error{} : archiveError(LIBARCHIVE(archive_error_string)(archive_));
}
