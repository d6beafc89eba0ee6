#pragma once

#include <atomic>

#include "platform/archive/ArchiveEntry.h"
#include "platform/values/Files.h"

class ArchiveReader;
class ArchiveWriter;
class FolderWriter;

// Hears how a copy goes, on the copying thread. Paths are those inside the archive: "./a/b".
struct ArchiveObserver {
    virtual ~ArchiveObserver() = default;

    virtual void fileProgress(const std::string& path, std::int64_t bytes) = 0;
    // An extracted entry lies at its place below the folder: its path, but for names that the disk has taken already.
    virtual void fileFinished(const std::string& path, const std::string& place, ArchiveEntry::Type type,
                              std::int64_t size) = 0;
    // The copy goes on without this entry.
    virtual void fileError(const std::string& path, const Error& error) = 0;
    // The copy ends with this error: the archive or its stream is broken, or a file cannot be copied.
    virtual void fatalError(const Error& error) = 0;
    virtual void fatalFileError(const std::string& path, const Error& error) = 0;

    // Asked before more of a file is archived: these bytes have just left, and so many in all. An error ends the copy.
    virtual Result<void> willReadOn(const std::string& /*path*/, const Descriptor& /*file*/, ByteView /*latest*/,
                                    std::int64_t /*bytes*/) {
        return {};
    }
    // Asked before an extraction takes room on the disk, for data and for entries. An error ends the copy.
    virtual Result<void> willUseSpace(std::int64_t /*bytes*/) { return {}; }
};

// Copies files, folders and symbolic links into an archive stream, or out of one. Owners, set-id bits, extended
// attributes and special files are not copied, and hard links become files of their own. A copy blocks its thread.
class ArchiveCopier {
public:
    static constexpr std::int64_t spaceOfAnEntry = 4096;

    explicit ArchiveCopier(ArchiveObserver& observer) : observer_(observer) {}

    // The manifest names every entry, folders before their content. No symbolic link is followed below the base.
    // After an error the archive is left without its end.
    Result<void> archive(const Path& base, const std::vector<std::string>& manifest, ArchiveFormat format,
                         ArchiveOutput output);

    // For a stranger's bytes: writes nowhere but below the folder, replaces nothing, and needs little memory. Succeeds
    // only when the archive is whole, all of its files, folders and links are made, and the input has come to its end.
    Result<void> extract(ArchiveInput input, ArchiveFormat format, const Path& folder);

    // From any thread, also before the copy: it ends with POSIX 89 at its next step. It does not wake a blocked stream.
    void cancel() { cancelled_ = true; }
    Result<void> checkNotCancelled() const;

private:
    Result<void> archiveAll(const Path& base, const std::vector<std::string>& manifest, ArchiveWriter& writer);
    Result<void> archiveEntry(const Descriptor& base, ArchiveWriter& writer, std::span<std::uint8_t> buffer);
    Result<void> extractAll(ArchiveReader& reader, const Path& folder);
    Result<void> extractEntry(const ArchiveEntry& entry, ArchiveReader& reader, FolderWriter& folder);
    Result<std::int64_t> extractData(ArchiveReader& reader, const Descriptor& file);
    Result<void> reported(Result<void> result);

    ArchiveObserver& observer_;
    std::atomic<bool> cancelled_ = false;
    std::string path_;  // of the entry that is being copied
};
