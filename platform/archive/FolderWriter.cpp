#include "platform/archive/FolderWriter.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace {

using Type = ArchiveEntry::Type;

std::string parentOf(const std::string& path) { return path.substr(0, path.rfind('/')); }
const char* nameOf(const std::string& path) { return &path[path.rfind('/') + 1]; }

}  // namespace

void setModified(const Descriptor& file, std::int64_t since1970) {
    const timespec times[] = {{.tv_nsec = UTIME_OMIT}, {.tv_sec = static_cast<time_t>(since1970)}};
    futimens(file.get(), times);
}

Result<Descriptor> FolderWriter::create(const ArchiveEntry& entry) {
    if (entry.type == Type::other) return posixError(posix::notSupported);
    if (entry.path == ".") return entry.type == Type::folder ? Descriptor() : Result<Descriptor>(errnoError(EEXIST));
    setTimesOfFoldersLeftFor(entry.path);

    if (entry.type == Type::folder) {
        TRY(createFolder(entry));
        return Descriptor();
    }
    if (entry.type == Type::symbolicLink) {
        const Descriptor parent = TRY(openParentOf(entry.path));
        if (symlinkat(entry.linkTarget.c_str(), parent.get(), nameOf(entry.path))) return errnoError(errno, entry.path);
        return Descriptor();
    }
    const auto createFile = [&] {
        return openBeneath(root_, entry.path, O_WRONLY | O_CREAT | O_EXCL, (entry.permissions & ACCESSPERMS) | S_IRUSR);
    };
    if (auto file = createFile(); file.error().code != posix::noSuchFile) return file;
    TRY(openParentOf(entry.path));
    return createFile();
}

Result<Descriptor> FolderWriter::openParentOf(const std::string& path) {
    const std::string parent = parentOf(path);
    const auto open = [&] { return openBeneath(root_, parent, O_PATH | O_DIRECTORY); };
    if (auto opened = open(); opened.error().code != posix::noSuchFile || parent == ".") return opened;

    const Descriptor grandparent = TRY(openParentOf(parent));
    if (mkdirat(grandparent.get(), nameOf(parent), ACCESSPERMS)) return errnoError(errno, parent);
    TRY(parentMade_(parent));
    return open();
}

Result<void> FolderWriter::createFolder(const ArchiveEntry& entry) {
    const Descriptor parent = TRY(openParentOf(entry.path));
    if (mkdirat(parent.get(), nameOf(entry.path), (entry.permissions & ACCESSPERMS) | S_IRWXU)) {
        const int problem = errno;
        if (problem != EEXIST || !openBeneath(root_, entry.path, O_PATH | O_DIRECTORY))
            return errnoError(problem, entry.path);
    }
    enteredFolders_.push_back({.path = entry.path + "/", .modified = entry.modified});
    return {};
}

void FolderWriter::setTimesOfFoldersLeftFor(std::string_view path) {
    for (; !enteredFolders_.empty() && !path.starts_with(enteredFolders_.back().path); enteredFolders_.pop_back())
        if (const auto folder = openBeneath(root_, enteredFolders_.back().path, O_RDONLY | O_DIRECTORY))
            setModified(*folder, enteredFolders_.back().modified);
}
