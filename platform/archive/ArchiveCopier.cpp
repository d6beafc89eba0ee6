/*
 * Copies entries between a folder and an archive stream, one at a time on the calling thread.
 * Archiving opens each path of the manifest beneath the base and sends header and content to an
 * ArchiveWriter; extracting pulls entries from an ArchiveReader, checks their names and has a
 * FolderWriter create them. path_ holds the current entry for progress and error reports, so it is
 * set before the work on an entry begins. Both directions end in reported, which tells the
 * observer of a fatal error.
 */
#include "platform/archive/ArchiveCopier.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <climits>

#include "platform/archive/ArchiveReader.h"
#include "platform/archive/ArchiveWriter.h"
#include "platform/archive/FolderWriter.h"
#include "platform/archive/Gunzip.h"
#include "platform/values/DoubtfulSize.h"
#include "platform/values/Text.h"

namespace {

using Type = ArchiveEntry::Type;

constexpr std::size_t readSize = 128 << 10;

// What is extracted must stay within reach of those who move and remove it by its path.
constexpr std::size_t pathSizeMax = 3072, depthMax = 256;

// An opened entry with its header data. Only files of doubtful size have their content in start;
// others are read from the descriptor later.
struct Source {
    ArchiveEntry entry;
    Descriptor file;
    Bytes start = {};  // of its content
};

// Opens for reading first, then falls back to a bare O_PATH handle for a symbolic link or an
// unreadable folder. O_NONBLOCK keeps a pipe without a writer from blocking the open.
Result<Source> openSource(const Descriptor& base, const std::string& path) {
    Result<Descriptor> opened = openBeneath(base, path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    if (opened.error().code == posix::linkLoop) opened = openBeneath(base, path, O_PATH | O_NOFOLLOW);
    // A folder's entry holds nothing that one may only see by listing it.
    if (opened.error().code == posix::accessDenied)
        if (Result<Descriptor> folder = openBeneath(base, path, O_PATH | O_DIRECTORY)) opened = std::move(folder);
    Descriptor file = TRY(std::move(opened));
    struct stat status;
    // Type and size come from the open descriptor, so replacing the path meanwhile cannot mix two
    // files.
    if (fstat(file.get(), &status)) return errnoError(errno);

    // The mask keeps the nine permission bits: 04755 becomes 0755.
    ArchiveEntry entry{.path = path, .permissions = status.st_mode & ACCESSPERMS, .modified = status.st_mtime};
    Bytes start;
    if (S_ISREG(status.st_mode)) {
        entry.type = Type::file;
        entry.size = status.st_size;
        // Some files, such as those in /proc, report size 0 and still have content. Reading to the
        // end gives the true size before the header is written: 0 reported and 20 bytes read make
        // an entry of 20.
        if (entry.size <= doubtfulSizeMax) {
            start = TRY(readToEnd(file));
            entry.size = std::ssize(start);
        }
    } else if (S_ISDIR(status.st_mode)) {
        entry.type = Type::folder;
    } else if (S_ISLNK(status.st_mode)) {
        char target[PATH_MAX];
        // The empty path means the link that the descriptor itself refers to. The target comes
        // without a closing zero, so its length must be kept.
        const ssize_t size = readlinkat(file.get(), "", target, sizeof target);
        if (size < 0) return errnoError(errno);
        entry.type = Type::symbolicLink;
        entry.linkTarget.assign(target, size);
    } else {
        return posixError(posix::notSupported);
    }
    return Source{std::move(entry), std::move(file), std::move(start)};
}

}  // namespace

// Brings a name to the form "./a/b" or refuses it. "a/b/" and "./a/b" both give "./a/b", and "./"
// gives "."; "/a", "a//b" and "a/../b" give nothing, because an empty or dotted component remains.
std::optional<std::string> normalArchivePath(std::string_view path) {
    if (path.ends_with('/')) path.remove_suffix(1);
    if (path == ".") return ".";
    if (path.starts_with("./")) path.remove_prefix(2);
    const std::vector<std::string> components = split(path, '/');
    if (path.empty() || path.size() > pathSizeMax || components.size() > depthMax) return {};
    for (const std::string& name : components)
        if (name.empty() || name == "." || name == ".." || name.find('\0') != name.npos) return {};
    return "./" + std::string(path);
}

Error archiveError(const char* text, const Error& cause) {
    return posixError(posix::inputOutput, text ? text : "The archive is cut short or damaged").withUnderlying(cause);
}

Result<void> ArchiveCopier::checkNotCancelled() const { return cancelled_ ? posixError(posix::cancelled) : Error{}; }

// A cancelled copy answers with the cancellation, whatever error it met, and the observer hears
// nothing. Input/output errors are laid to the archive or stream, others to the file at path_.
Result<void> ArchiveCopier::reported(Result<void> result) {
    if (result) return result;
    TRY(checkNotCancelled());
    if (result.error().is(posix::domain, posix::inputOutput))
        observer_.fatalError(result.error());
    else
        observer_.fatalFileError(path_, result.error());
    return result;
}

Result<void> ArchiveCopier::archive(const Path& base, const std::vector<std::string>& manifest, ArchiveFormat format,
                                    ArchiveOutput output) {
    ArchiveWriter writer(format, std::move(output));
    return reported(archiveAll(base, manifest, writer));
}

Result<void> ArchiveCopier::archiveAll(const Path& base, const std::vector<std::string>& manifest,
                                       ArchiveWriter& writer) {
    const Descriptor baseFolder = TRY(openFile(base, O_PATH | O_DIRECTORY));
    Bytes buffer(readSize);
    TRY(writer.open());
    for (const std::string& path : manifest) {
        TRY(checkNotCancelled());
        path_ = path;
        TRY(archiveEntry(baseFolder, writer, buffer));
    }
    return writer.close();
}

Result<void> ArchiveCopier::archiveEntry(const Descriptor& base, ArchiveWriter& writer,
                                         std::span<std::uint8_t> buffer) {
    const Result<Source> source = openSource(base, path_);
    // Nothing of this entry has been written yet, so it can be left out without harm to the
    // archive.
    if (!source) {
        observer_.fileError(path_, source.error());
        return {};
    }
    const ArchiveEntry& entry = source->entry;
    TRY(writer.beginEntry(entry));
    std::int64_t copied = std::ssize(source->start);
    if (copied > 0) {
        TRY(writer.write(source->start));
        observer_.fileProgress(path_, copied);
    }
    while (copied < entry.size) {
        TRY(checkNotCancelled());
        // The header has promised entry.size bytes, so a file that grows is cut there. With full
        // reads, 300000 bytes arrive as 131072, 131072 and 37856.
        const std::size_t wanted = std::min<std::int64_t>(buffer.size(), entry.size - copied);
        const ssize_t size = TEMP_FAILURE_RETRY(read(source->file.get(), buffer.data(), wanted));
        if (size < 0) return errnoError(errno, path_);
        // Its header has left already, and the rest would be filled with zeros.
        if (size == 0) return archiveError("A file became shorter while it was read");
        TRY(writer.write(buffer.first(size)));
        observer_.fileProgress(path_, copied += size);
        // Asked only while content remains, so not after the last block.
        if (copied < entry.size) TRY(observer_.willReadOn(path_, source->file, buffer.first(size), copied));
    }
    observer_.fileFinished(path_, path_, entry.type, entry.size);
    return {};
}

Result<void> ArchiveCopier::extract(ArchiveInput input, ArchiveFormat format, const Path& folder) {
    if (format == ArchiveFormat::gzipCpio) input = gunzipped(std::move(input));
    // Every block the reader pulls passes here, so cancelling works between blocks too. A failing
    // input becomes an input/output error, which reported treats as a broken stream.
    ArchiveReader reader(format, [&]() -> Result<ByteView> {
        TRY(checkNotCancelled());
        const Result<ByteView> block = input();
        return block ? block : archiveError(nullptr, block.error());
    });
    return reported(extractAll(reader, folder));
}

Result<void> ArchiveCopier::extractAll(ArchiveReader& reader, const Path& folder) {
    // Folders that the writer names through this callback are reported as finished and charged for
    // like entries of the archive.
    FolderWriter writer(TRY(openFile(folder, O_PATH | O_DIRECTORY)), [this](const std::string& path) {
        observer_.fileFinished(path, path, Type::folder, 0);
        return observer_.willUseSpace(spaceOfAnEntry);
    });
    TRY(reader.open());
    while (std::optional<ArchiveEntry> entry = TRY(reader.nextEntry())) {
        TRY(checkNotCancelled());
        // The raw name is kept first, so that a refusal reports it as the archive spells it.
        path_ = entry->path;
        const auto path = normalArchivePath(path_);
        if (!path) return posixError(posix::invalidArgument, "The archive holds a name that is not allowed");
        entry->path = path_ = *path;
        TRY(observer_.willUseSpace(spaceOfAnEntry));
        TRY(extractEntry(*entry, reader, writer));
    }
    writer.finish();
    // The last entry is not the end of the input; what follows must be read before the copy may
    // succeed.
    return reader.readToEnd();
}

Result<void> ArchiveCopier::extractEntry(const ArchiveEntry& entry, ArchiveReader& reader, FolderWriter& folder) {
    if (entry.type == Type::other) {
        observer_.fileError(path_, posixError(posix::notSupported));
        // The data is read and dropped, so that the reader comes to the next entry.
        TRY(extractData(reader, Descriptor()));
        return {};
    }
    const auto [place, file] = TRY(folder.create(entry));
    const std::int64_t size = TRY(extractData(reader, file));
    // Writing changes the modification time, so it is set after the data.
    if (file) setModified(file, entry.modified);
    observer_.fileFinished(path_, place, entry.type, size);
    return {};
}

// Data without a file counts as well, so that no entry can be endless for free.
Result<std::int64_t> ArchiveCopier::extractData(ArchiveReader& reader, const Descriptor& file) {
    for (std::int64_t written = 0;;) {
        TRY(checkNotCancelled());
        const ByteView block = TRY(reader.nextData());
        if (block.empty()) return written;
        // The observer can refuse before the block reaches the disk. Without a file the bytes are
        // still charged, but written stays 0.
        TRY(observer_.willUseSpace(block.size()));
        if (!file) continue;
        TRY(writeAll(file.get(), block));
        observer_.fileProgress(path_, written += block.size());
    }
}
