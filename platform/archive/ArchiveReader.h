#pragma once

#include "platform/archive/ArchiveEntry.h"
#include "platform/archive/CharacterSet.h"

// Reads a stranger's cpio or zip stream entry by entry, and bounds what libarchive would hold in memory on the
// stream's word. Whatever the library only warns of counts as an error. It stays on one thread.
class ArchiveReader {
public:
    ArchiveReader(ArchiveFormat format, ArchiveInput input);
    ~ArchiveReader();

    Result<void> open();
    Result<std::optional<ArchiveEntry>> nextEntry();  // nothing after the last; read each one's data before
    Result<ByteView> nextData();                      // empty at the entry's end
    Result<void> readToEnd();                         // whatever follows the last entry

private:
    Result<ByteView> nextInput();
    Result<void> checkBounds(struct archive_entry* header);
    Error failure() const;

    const CharacterSet utf8_{"C.UTF-8"};
    const ArchiveFormat format_;
    const ArchiveInput input_;
    Error inputError_;
    bool inputEnded_ = false;
    std::size_t inputSinceLastResult_ = 0, linkTableSize_ = 0;
    struct archive* const archive_;
};
