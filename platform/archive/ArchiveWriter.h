#pragma once

#include "platform/archive/ArchiveEntry.h"
#include "platform/archive/CharacterSet.h"

// Turns entries into the bytes of an archive and hands them on at once, unbuffered. It stays on one thread.
class ArchiveWriter {
public:
    ArchiveWriter(ArchiveFormat format, ArchiveOutput output);
    ~ArchiveWriter();  // without close() nothing more is written

    Result<void> open();
    Result<void> beginEntry(const ArchiveEntry& entry);
    Result<void> write(ByteView data);
    Result<void> close();

private:
    Result<void> checked(int status) const;

    // Names that are not marked as UTF-8 come back as the same bytes; marked ones are normalised by the reader.
    const CharacterSet plainBytes_{"C"};
    const ArchiveFormat format_;
    const ArchiveOutput output_;
    Error outputError_;
    bool closed_ = false;
    struct archive* const archive_;
};
