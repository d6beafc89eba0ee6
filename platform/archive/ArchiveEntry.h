#pragma once

#include <functional>

#include "platform/values/Result.h"

// The next block, which stays valid until the next call; an empty one is the end.
using ArchiveInput = std::function<Result<ByteView>()>;
using ArchiveOutput = std::function<Result<void>(ByteView)>;

// When reading, gzipCpio takes cpio with gzip or without.
enum class ArchiveFormat { cpio, gzipCpio, zip };

inline constexpr std::int64_t cpioFileSizeMax = (std::int64_t{8} << 30) - 1;

struct ArchiveEntry {
    enum class Type { other, file, folder, symbolicLink };

    std::string path;  // bytes, in no particular encoding
    Type type = Type::other;
    unsigned permissions = 0;
    std::int64_t modified = 0;  // seconds since 1970
    std::int64_t size = 0;      // of a file that is to be written; a stream does not always tell it beforehand
    std::string linkTarget;
};

// "./a/b" for that and for "a/b/"; "." for the root. Nothing for a path that could lead out of its folder or be read in
// two ways: one that is absolute, or has an empty component, "..", or a "." that is not the first.
std::optional<std::string> normalArchivePath(std::string_view path);

// What an archive that cannot be read or written ends with: POSIX 5.
Error archiveError(const char* text, const Error& cause = {});
