#pragma once

#include <functional>

#include "platform/values/NewFile.h"

// A regular file that is open for reading. Its path is for logs and replies: work goes on with the descriptor.
struct OpenFile {
    Path path;
    Descriptor descriptor;
    std::uint64_t size = 0;

    Result<Bytes> read(std::uint64_t from, std::size_t sizeMax) const;  // less only at the end
    Result<Bytes> readAll(std::size_t sizeMax) const;                   // POSIX 27 for a larger one
    // Hands on its first `count` bytes, a piece at a time. POSIX 5 if it has fewer.
    Result<void> readInPieces(std::uint64_t count, const std::function<Result<void>(Bytes& piece)>& take) const;
};

// The folders of a sandbox profile: the only way to a file whose path a client has named. A path that does not lead
// into one of them, or that has a symbolic link in it there, is refused with POSIX 13. For any thread.
class SandboxFolders {
public:
    explicit SandboxFolders(std::vector<Path> folders) : folders_(std::move(folders)) {}

    Result<OpenFile> open(const Path& path) const;   // POSIX 22 for what is no regular file
    Result<NewFile> create(const Path& path) const;  // makes the folders above it
    Result<void> remove(const Path& path) const;

private:
    enum class Missing { fail, make };
    Result<Descriptor> openParent(const Path& path, Missing missing) const;

    const std::vector<Path> folders_;
};
