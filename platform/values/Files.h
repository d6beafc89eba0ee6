#pragma once

#include <filesystem>

#include "platform/values/Descriptor.h"
#include "platform/values/Result.h"

using Path = std::filesystem::path;

inline constexpr unsigned ownerOnlyFile = 0600, ownerOnlyFolder = 0700;

Result<Descriptor> openFile(const Path& path, int flags, unsigned mode = ownerOnlyFile);  // close-on-exec
Result<Bytes> readFile(const Path& path, std::size_t sizeMax = 256 << 20);
// For a file that makes no sense and is left as it is: tells the user which one, and what to do.
Error damagedFile(const Path& path);
bool isDamage(const Error& error);  // of a file or a database; any other failed read may succeed later
Result<void> writeAll(int descriptor, ByteView data);

// Writes beside the file, syncs, renames and syncs the folder: after a crash there is the old content or the new.
Result<void> replaceFile(const Path& path, ByteView data, unsigned mode = ownerOnlyFile);
Result<void> syncFolder(const Path& folder);

// Makes the folder and those above it that are missing.
Result<void> makeFolders(const Path& folder, unsigned mode = ownerOnlyFolder);

// Waits for the exclusive lock on a file, which it makes if need be. The lock lasts as long as the descriptor.
Result<Descriptor> lockFile(const Path& path);

// A new, empty folder that goes with all its content when this object does.
class TemporaryFolder {
public:
    TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    ~TemporaryFolder();

    const Path& path() const { return path_; }

private:
    Path path_;
};
