/*
 * Lets libarchive pull its input through a callback while the caller pulls entries and their data.
 * The order is open, then nextEntry, then nextData until it is empty, and readToEnd after the last
 * entry. Between two results inputSinceLastResult_ counts what the library has taken, and
 * nextInput ends the reading above a limit; so a file may be long, but a header may not. An error
 * of the input is kept in inputError_, since the library passes on only a status, and failure
 * prefers it to the library's own text.
 */
#include "platform/archive/ArchiveReader.h"

#include "platform/archive/Libarchive.h"

namespace {

// The library reads a name or a link's target whole, as long as the header says it is.
constexpr std::size_t inputWithoutResultMax = 2 << 20;
// It keeps, and searches, the name of every cpio entry that claims more links than one.
constexpr std::size_t linkTableSizeMax = 8 << 20, linkRecordSize = 128;

ArchiveEntry::Type typeOf(archive_entry* header) {
    switch (LIBARCHIVE(archive_entry_filetype)(header)) {
        case AE_IFREG: return ArchiveEntry::Type::file;
        case AE_IFDIR: return ArchiveEntry::Type::folder;
        case AE_IFLNK: return ArchiveEntry::Type::symbolicLink;
        default: return ArchiveEntry::Type::other;
    }
}

std::string textOrEmpty(const char* text) { return text ? text : ""; }

}  // namespace

ArchiveReader::ArchiveReader(ArchiveFormat format, ArchiveInput input)
    : format_(format), input_(std::move(input)), archive_(LIBARCHIVE(archive_read_new)()) {}

// The members go only after this body, so input_ and the locale of utf8_ are still in place while
// the library cleans up.
ArchiveReader::~ArchiveReader() { LIBARCHIVE(archive_read_free)(archive_); }

Result<void> ArchiveReader::open() {
    if (format_ == ArchiveFormat::zip)
        LIBARCHIVE(archive_read_support_format_zip_streamable)(archive_);
    else
        LIBARCHIVE(archive_read_support_format_cpio)(archive_);

    const auto read = [](struct archive*, void* self, const void** data) -> la_ssize_t {
        ArchiveReader& reader = *static_cast<ArchiveReader*>(self);
        const Result<ByteView> block = reader.nextInput();
        if (!block) {
            reader.inputError_ = block.error();
            return ARCHIVE_FATAL;
        }
        *data = block->data();
        // A size of 0 tells the library that the input is over.
        return block->size();
    };
    return LIBARCHIVE(archive_read_open)(archive_, this, nullptr, read, nullptr) == ARCHIVE_OK ? Error{} : failure();
}

Result<ByteView> ArchiveReader::nextInput() {
    if (inputEnded_) return ByteView();
    // Checked before a block is taken, so the count can pass the limit by one block, but not by
    // more.
    if (inputSinceLastResult_ > inputWithoutResultMax) return archiveError("The archive has an overlong header");
    const ByteView block = TRY(input_());
    inputEnded_ = block.empty();
    inputSinceLastResult_ += block.size();
    return block;
}

Result<std::optional<ArchiveEntry>> ArchiveReader::nextEntry() {
    archive_entry* header;
    const int status = LIBARCHIVE(archive_read_next_header)(archive_, &header);
    inputSinceLastResult_ = 0;
    if (status == ARCHIVE_EOF) return std::nullopt;
    if (status != ARCHIVE_OK) return failure();
    TRY(checkBounds(header));
    return ArchiveEntry{.path = textOrEmpty(LIBARCHIVE(archive_entry_pathname)(header)),
                        .type = typeOf(header),
                        .permissions = LIBARCHIVE(archive_entry_perm)(header),
                        .modified = LIBARCHIVE(archive_entry_mtime)(header),
                        .linkTarget = textOrEmpty(LIBARCHIVE(archive_entry_symlink)(header))};
}

Result<void> ArchiveReader::checkBounds(archive_entry* header) {
    if (format_ == ArchiveFormat::zip) {
        // The other methods let the stream choose how much memory their dictionary takes.
        const std::string method = textOrEmpty(LIBARCHIVE(archive_format_name)(archive_));
        // The library puts the method at the end of the format's name, as in "ZIP 2.0
        // (deflation)", and knows it only once it has read a header.
        if (method.ends_with("(uncompressed)") || method.ends_with("(deflation)")) return {};
        return archiveError("The archive is compressed in a way that is not supported");
    }
    if (LIBARCHIVE(archive_entry_nlink)(header) <= 1) return {};
    // The sum runs over the whole archive and is not set back between entries. One that claims two
    // links and has a name of 20 bytes adds 148.
    linkTableSize_ += linkRecordSize + textOrEmpty(LIBARCHIVE(archive_entry_pathname)(header)).size();
    if (linkTableSize_ > linkTableSizeMax) return archiveError("The archive holds too many links");

    // The newer kinds of cpio keep the body of a file for its last name only.
    const int kind = LIBARCHIVE(archive_format)(archive_);
    const bool sharesBodies = kind == ARCHIVE_FORMAT_CPIO_SVR4_NOCRC || kind == ARCHIVE_FORMAT_CPIO_SVR4_CRC;
    // The library reports a hard link when it has met the same file under an earlier name. That
    // one has already been handed out without its data, so it is too late to put it right.
    if (sharesBodies && LIBARCHIVE(archive_entry_hardlink)(header) && LIBARCHIVE(archive_entry_size)(header) > 0)
        return archiveError("The archive holds hard links without their data");
    return {};
}

Result<ByteView> ArchiveReader::nextData() {
    const void* data = nullptr;
    std::size_t size = 0;
    // A block without bytes can come before the end. Handed on, it would look like the end of the
    // entry and cut the file short.
    for (la_int64_t offset; size == 0;) {
        const int status = LIBARCHIVE(archive_read_data_block)(archive_, &data, &size, &offset);
        if (status == ARCHIVE_EOF) break;
        if (status != ARCHIVE_OK) return failure();
    }
    inputSinceLastResult_ = 0;
    return ByteView(static_cast<const std::uint8_t*>(data), size);
}

// Takes blocks straight from input_, past the library, so the limit on headers does not apply and
// any amount may follow.
Result<void> ArchiveReader::readToEnd() {
    if (inputError_) return inputError_;
    while (!inputEnded_) inputEnded_ = TRY(input_()).empty();
    return {};
}

Error ArchiveReader::failure() const {
    return inputError_ ? inputError_ : archiveError(LIBARCHIVE(archive_error_string)(archive_));
}
